int zorvane_engine_version = 1;

-- The peer of graphics_bench.cpp: the same things in the same places. Prints the
-- milliseconds that the processor takes for the quickest frame.
local scene, count, warm_up, frames = os.getenv("SCENE"), tonumber(os.getenv("COUNT")), 3, 50
local width, height, tile_size, tile_kinds, particle_life = 1280, 720, 16, 16, 100
local graphics = love.graphics

local function new_picture(width, height)
  local pixels = love.image.newImageData(width, height)
  pixels:mapPixel(function() return 1, 1, 1, 0.75 end)
  return graphics.newImage(pixels)
end

local function new_tilemap()
  -- With a border around each tile, as the packer gives it.
  local step = tile_size + 4
  local pixels = love.image.newImageData(tile_kinds * step, step)
  pixels:mapPixel(function(x)
    local inside = math.min(math.max(x % step - 2, 0), tile_size - 1)
    return (math.floor(x / step) * tile_size + inside) / 255, 0, 0, 0.75
  end)
  local columns, rows = width / tile_size + 1, height / tile_size
  local batch = graphics.newSpriteBatch(graphics.newImage(pixels), columns * rows, "static")
  for i = 0, columns * rows - 1 do
    local kind = 1 + i % (tile_kinds - 1)
    local quad = graphics.newQuad(kind * step + 2, 2, tile_size, tile_size, tile_kinds * step, step)
    batch:add(quad, i % columns * tile_size, math.floor(i / columns) * tile_size)
  end
  return batch
end

local function new_particles(picture, number)
  local system = graphics.newParticleSystem(picture, number)
  system:setParticleLifetime(particle_life / 60)
  system:setEmissionArea("uniform", width / 2, height / 2)
  system:setSpeed(60)
  system:setSpread(2 * math.pi)
  system:setColors(1, 1, 1, 1, 1, 1, 1, 0)
  system:setEmissionRate(number / particle_life * 60)
  for _ = 1, particle_life do system:update(1 / 60) end
  return system
end

local function draw_into(canvas, draw)
  local before = graphics.getCanvas()
  graphics.setCanvas(canvas)
  graphics.clear(0, 0, 0, 0)
  draw()
  graphics.setCanvas(before)
end

function love.run()
  if os.getenv("SHARP") then graphics.setDefaultFilter("nearest", "nearest") end
  local picture, whole_picture = new_picture(32, 32), new_picture(width, height)
  local canvases, systems, tilemap = {}, {}
  if scene == "tiles" then tilemap = new_tilemap() end
  if scene == "surface" then canvases = { graphics.newCanvas(width, height) } end
  if scene == "surfaces" then
    for i = 1, count do canvases[i] = graphics.newCanvas(64, 64) end
  end
  if scene == "particles" then
    systems = { new_particles(picture, count / 2), new_particles(picture, count / 2) }
  end
  local drawn, quickest = 0, math.huge

  local function draw_one(i)
    local x, y = i * 37 % (width - 32), i * 91 % (height - 32)
    if scene == "pictures" then
      graphics.draw(whole_picture, 0, 0)
    elseif scene == "tiles" then
      graphics.draw(tilemap, -(drawn * (i + 1) % tile_size), 0)
    elseif scene == "surfaces" then
      draw_into(canvases[i + 1], function() graphics.draw(picture, 16, 16) end)
      graphics.draw(canvases[i + 1], x, y)
    else
      if scene == "blends" then graphics.setBlendMode(i % 2 == 0 and "alpha" or "add") end
      graphics.draw(picture, x, y, scene == "turned" and -math.rad(i) or 0)
      if scene == "bars" then graphics.rectangle("fill", x, y, 30, 4) end
    end
  end

  local function draw_all()
    if scene ~= "particles" then
      for i = 0, count - 1 do draw_one(i) end
    end
    for i, system in ipairs(systems) do
      system:update(1 / 60)
      graphics.setBlendMode(i == 1 and "alpha" or "add")
      graphics.draw(system, width / 2, height / 2)
    end
    graphics.setBlendMode("alpha")
  end

  return function()
    local start = os.clock()
    love.event.pump()
    graphics.origin()
    graphics.clear(0, 0, 0)
    if scene == "surface" then
      draw_into(canvases[1], draw_all)
      graphics.draw(canvases[1], 0, 0)
    else
      draw_all()
    end
    graphics.present()
    drawn = drawn + 1
    if drawn > warm_up then quickest = math.min(quickest, os.clock() - start) end
    if drawn == warm_up + frames then
      print(quickest * 1000)
      return 0
    end
  end
end

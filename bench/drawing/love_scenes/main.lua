-- The peer of graphics_bench.cpp: the same things in the same places. Prints the milliseconds of a frame.
local scene, count, warm_up, frames = os.getenv("SCENE"), tonumber(os.getenv("COUNT")), 3, 20

local function new_picture(width, height)
  local pixels = love.image.newImageData(width, height)
  pixels:mapPixel(function() return 1, 1, 1, 0.75 end)
  return love.graphics.newImage(pixels)
end

function love.run()
  local picture, whole_picture = new_picture(32, 32), new_picture(1280, 720)
  local drawn, start = 0, 0
  return function()
    love.event.pump()
    love.graphics.origin()
    love.graphics.clear(0, 0, 0)
    for i = 0, count - 1 do
      local x, y = i * 37 % (1280 - 32), i * 91 % (720 - 32)
      if scene == "pictures" then
        love.graphics.draw(whole_picture, 0, 0)
      else
        if scene == "blends" then love.graphics.setBlendMode(i % 2 == 0 and "alpha" or "add") end
        love.graphics.draw(picture, x, y, scene == "turned" and -i or 0)
        if scene == "bars" then love.graphics.rectangle("fill", x, y, 30, 4) end
      end
    end
    love.graphics.setBlendMode("alpha")
    love.graphics.present()
    drawn = drawn + 1
    if drawn == warm_up then start = love.timer.getTime() end
    if drawn == warm_up + frames then
      print((love.timer.getTime() - start) / frames * 1000)
      return 0
    end
  end
end

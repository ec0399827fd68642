-- The peer of graphics_bench.cpp: the same sprites in the same places. Prints the milliseconds of a frame.
local sprites, warm_up, frames = tonumber(os.getenv("SPRITES")), 3, 20

function love.run()
  local pixels = love.image.newImageData(32, 32)
  pixels:mapPixel(function() return 1, 1, 1, 0.75 end)
  local picture = love.graphics.newImage(pixels)
  local drawn, start = 0, 0
  return function()
    love.event.pump()
    love.graphics.origin()
    love.graphics.clear(0, 0, 0)
    for i = 0, sprites - 1 do
      love.graphics.draw(picture, i * 37 % (1280 - 32), i * 91 % (720 - 32))
    end
    love.graphics.present()
    drawn = drawn + 1
    if drawn == warm_up then start = love.timer.getTime() end
    if drawn == warm_up + frames then
      print((love.timer.getTime() - start) / frames * 1000)
      return 0
    end
  end
end

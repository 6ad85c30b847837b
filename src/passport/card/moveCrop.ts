import { type AvatarCrop, cropSquare, normalizeAvatarCrop } from '@/look/avatars/photoCrop'

interface Size {
  width: number
  height: number
}

/** The crop after the picture was dragged by so many pixels: it follows the pointer. */
export function dragCrop(
  start: AvatarCrop,
  { width, height }: Size,
  frame: number,
  dx: number,
  dy: number,
): AvatarCrop {
  const { size } = cropSquare(width, height, start)
  const moved = (from: number, by: number, room: number) => (room > 0 ? from - (2 * by * size) / (frame * room) : 0)
  return normalizeAvatarCrop({
    zoom: start.zoom,
    x: moved(start.x, dx, width - size),
    y: moved(start.y, dy, height - size),
  })
}

const ARROWS: Record<string, [x: number, y: number]> = {
  ArrowLeft: [1, 0],
  ArrowRight: [-1, 0],
  ArrowUp: [0, 1],
  ArrowDown: [0, -1],
}

/** The crop after an arrow key; nothing for any other. */
export function stepCrop(crop: AvatarCrop, key: string, far: boolean): AvatarCrop | undefined {
  const way = ARROWS[key]
  const step = far ? 0.2 : 0.05
  return way && normalizeAvatarCrop({ ...crop, x: crop.x + way[0] * step, y: crop.y + way[1] * step })
}

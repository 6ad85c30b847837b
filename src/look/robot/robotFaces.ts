const eye = (x: number, y: number, w: number, h: number, lift = 0): string => {
  const [top, bottom] = [y - h - lift, y + h - lift]
  return `M${x - w} ${y}C${x - w} ${top} ${x + w} ${top} ${x + w} ${y}C${x + w} ${bottom} ${x - w} ${bottom} ${x - w} ${y}Z`
}

const mouth = (x: number, y: number, w: number, top: number, bottom: number): string => {
  const [left, right] = [x - w / 2, x + w / 2]
  return `M${x - w} ${y}C${left} ${y + top} ${right} ${y + top} ${x + w} ${y}C${right} ${y + bottom} ${left} ${y + bottom} ${x - w} ${y}Z`
}

const restingEyes = [eye(97.5, 57, 5.8, 11.6), eye(122.5, 57, 5.8, 11.6)] as const

/** SVG paths of the left eye, the right one and the mouth. All have the same segments, so that one moves into the other. */
export const robotFaces = {
  idle: [...restingEyes, mouth(110, 73.5, 8.5, 5, 10)],
  hello: [eye(97.5, 56, 6.8, 9.5), eye(122.5, 56, 6.8, 9.5), mouth(110, 71, 11.5, 2, 16)],
  attention: [eye(97.5, 60, 5.8, 10), eye(122.5, 60, 5.8, 10), mouth(110, 76, 7, 2, 6)],
  search: [eye(99, 56, 6.2, 12), eye(124, 56, 6.2, 12), mouth(111, 73, 7, 4, 8)],
  curious: [eye(97, 55, 7.5, 12.6), eye(123, 58, 5, 8), mouth(113, 73, 7, 3, 8)],
  result: [eye(97.5, 60, 7, 3, 7), eye(122.5, 60, 7, 3, 7), mouth(110, 70, 12.5, 2, 17)],
  laugh: [eye(97.5, 61, 8, 3.8, 11), eye(122.5, 61, 8, 3.8, 11), mouth(110, 68, 14, 0, 20)],
  surprise: [eye(97.5, 55, 7.5, 13), eye(122.5, 55, 7.5, 13), mouth(110, 76, 5.8, -7, 8)],
  sleep: [eye(97.5, 61, 6.8, 2.3, -3), eye(122.5, 61, 6.8, 2.3, -3), mouth(110, 76, 4, 1, 4)],
  speaking: [...restingEyes, mouth(110, 72, 6, -4, 10)],
} as const satisfies Record<string, readonly [leftEye: string, rightEye: string, mouth: string]>

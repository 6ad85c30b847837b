let video: HTMLVideoElement | null = null
let picture: MediaStream | null = null

function sync(): void {
  if (video && video.srcObject !== picture) video.srcObject = picture
}

/** Where the picture is shown. */
export function attachDeskVideo(element: HTMLVideoElement | null): void {
  if (video && video !== element) video.srcObject = null
  video = element
  sync()
}

/** The own monitor on the host, the other computer's everywhere else. */
export function showDeskPicture(stream: MediaStream | null): void {
  picture = stream
  sync()
}

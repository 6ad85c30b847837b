/** The part of the library that the program uses. */
declare module 'qrcode' {
  /** A picture of the text as a data URL. Width in pixels, margin in modules of the code. */
  export function toDataURL(
    text: string,
    options: { width: number; margin: number; errorCorrectionLevel?: 'L' | 'M' | 'Q' | 'H' },
  ): Promise<string>
}

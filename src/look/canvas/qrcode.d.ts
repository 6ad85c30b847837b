/** The part of the library that the program uses. */
declare module 'qrcode' {
  /** Width in pixels, margin in modules of the code. */
  export interface Options {
    width: number
    margin: number
    errorCorrectionLevel?: 'L' | 'M' | 'Q' | 'H'
  }
  /** A picture of the text as a data URL. */
  export function toDataURL(text: string, options: Options): Promise<string>
  /** A drawing of it. */
  export function toString(text: string, options: Options & { type: 'svg' }): Promise<string>
}

/** The colours of one palette, all of them the user's to change. */
export interface Palette {
  /** "#" and six lower-case hex digits, like the two below. */
  primary: string
  secondary: string
  background: string
  gradient: boolean
  /** Direction of the gradient, 0 to 360 degrees. */
  angle: number
  /** 0 to 60 percent. */
  glow: number
  font: FontId
}

export const LOOK_PALETTES = [
  {
    id: 'gold',
    name: 'Золотой космос',
    icon: 'sun',
    primary: '#d6ad60',
    secondary: '#f4d99c',
    background: '#080909',
    gradient: true,
    angle: 135,
    glow: 35,
    font: 'mikro',
  },
  {
    id: 'metal',
    name: 'Космос металлик',
    icon: 'gem',
    primary: '#bdcde2',
    secondary: '#819cbd',
    background: '#090d14',
    gradient: true,
    angle: 150,
    glow: 18,
    font: 'mikro',
  },
  {
    id: 'magic',
    name: 'Магия',
    icon: 'spark',
    primary: '#f472b6',
    secondary: '#b680f7',
    background: '#0c0813',
    gradient: true,
    angle: 135,
    glow: 45,
    font: 'mikro',
  },
  {
    id: 'neptune',
    name: 'Нептун',
    icon: 'orbit',
    primary: '#83a0ff',
    secondary: '#acd0ff',
    background: '#080e20',
    gradient: true,
    angle: 145,
    glow: 24,
    font: 'mikro',
  },
  {
    id: 'aurora',
    name: 'Аврора',
    icon: 'aurora',
    primary: '#8ac5a7',
    secondary: '#bde2ce',
    background: '#08140f',
    gradient: true,
    angle: 150,
    glow: 18,
    font: 'mikro',
  },
  {
    id: 'mars',
    name: 'Марс',
    icon: 'planet',
    primary: '#eea074',
    secondary: '#f2c6a6',
    background: '#180f0c',
    gradient: true,
    angle: 135,
    glow: 22,
    font: 'mikro',
  },
  {
    id: 'titanium',
    name: 'Титан',
    icon: 'hexagon',
    primary: '#cbb49b',
    secondary: '#e1d4c4',
    background: '#15120f',
    gradient: true,
    angle: 150,
    glow: 10,
    font: 'mikro',
  },
  {
    id: 'eclipse',
    name: 'Затмение',
    icon: 'eclipse',
    primary: '#c8cccf',
    secondary: '#9da5ab',
    background: '#0c0e10',
    gradient: false,
    angle: 135,
    glow: 6,
    font: 'mikro',
  },
  {
    id: 'matrix',
    name: 'Матрица',
    icon: 'terminal',
    primary: '#6ae695',
    secondary: '#b8f5cd',
    background: '#050c08',
    gradient: false,
    angle: 135,
    glow: 16,
    font: 'terminal',
  },
] as const

export type PaletteId = (typeof LOOK_PALETTES)[number]['id']

/** A decorative font is for headings and large numbers only. */
export const LOOK_FONTS = [
  { id: 'mikro', name: 'Микро', stack: '"Morivelle Mikro", Arial, sans-serif', decorative: true },
  { id: 'smes', name: 'Смесь', stack: '"Morivelle Smes", Arial, sans-serif', decorative: false },
  { id: 'pyl', name: 'Пыль', stack: '"Morivelle Pyl", Arial, sans-serif', decorative: true },
  { id: 'zvezdy', name: 'Звёзды', stack: '"Morivelle Zvezdy", Arial, sans-serif', decorative: true },
  { id: 'kod', name: 'Код', stack: '"Morivelle Kod", Arial, sans-serif', decorative: true },
  { id: 'tochki', name: 'Точки', stack: '"Morivelle Tochki", Arial, sans-serif', decorative: true },
  {
    id: 'terminal',
    name: 'Терминал',
    stack: 'Consolas, "SFMono-Regular", "Liberation Mono", monospace',
    decorative: true,
  },
  { id: 'plain', name: 'Обычный', stack: 'Arial, Helvetica, sans-serif', decorative: false },
] as const

export type FontId = (typeof LOOK_FONTS)[number]['id']

export const LOOK_BACKDROPS = [
  { id: 'stars', name: 'Звёзды', hint: 'Звёздное поле с редкими кометами' },
  { id: 'tremzor', name: 'Тремзор', hint: 'Маленький спутник с антеннами на орбите Земли' },
  { id: 'hubble', name: 'Хаббл', hint: 'Космический телескоп с солнечными панелями на орбите Земли' },
  { id: 'saturn', name: 'Сатурн', hint: 'Планета с многослойными кольцами и Титаном' },
  { id: 'solar', name: 'Солнечная система', hint: 'Солнце и восемь планет. Для наглядности масштаб условный' },
  { id: 'supernova', name: 'Сверхновая', hint: 'Расходящиеся нити и свечение остатка сверхновой' },
  { id: 'blackhole', name: 'Чёрная дыра', hint: 'Кольцо частиц вокруг тёмного центра' },
  { id: 'glitter', name: 'Звёздный полёт', hint: 'Световые следы звёзд на разных расстояниях' },
  { id: 'plain', name: 'Ровный цвет', hint: 'Цвет фона выбранной темы' },
] as const

export type BackdropId = (typeof LOOK_BACKDROPS)[number]['id']

/** Turns any palette into a light one. */
export const LIGHT_GROUND = '#ffffff'

export const MOTION_MODES = [
  { id: 'full', name: 'Полные', hint: 'Звёзды, частицы и живые заставки' },
  { id: 'light', name: 'Лёгкие', hint: 'Меньше частиц и кадров – для слабых компьютеров и батареи' },
  { id: 'off', name: 'Выкл.', hint: 'Всё неподвижно, как при «уменьшить движение»' },
] as const

export type MotionMode = (typeof MOTION_MODES)[number]['id']

/** The font of an id; an unknown id gives the plain one. */
export const lookFont = (id: string): (typeof LOOK_FONTS)[number] =>
  LOOK_FONTS.find((font) => font.id === id) ?? LOOK_FONTS[LOOK_FONTS.length - 1]!

/** The typefaces of running text beside a heading font: its own, or the plain ones when it is decorative. */
export function uiFontFamily(id: string): string {
  const font = lookFont(id)
  return (font.decorative ? lookFont('plain') : font).stack
}

/** The chosen look, with the colours of every palette. */
export interface Look {
  selected: PaletteId
  backdrop: BackdropId
  palettes: Record<PaletteId, Palette>
}

/** A copy of a palette's own values; an unknown id gives those of gold. */
export function paletteDefaults(id: string): Palette {
  const { primary, secondary, background, gradient, angle, glow, font } =
    LOOK_PALETTES.find((palette) => palette.id === id) ?? LOOK_PALETTES[0]
  return { primary, secondary, background, gradient, angle, glow, font }
}

export const defaultLook = (): Look => ({
  selected: 'gold',
  backdrop: 'stars',
  palettes: Object.fromEntries(LOOK_PALETTES.map(({ id }) => [id, paletteDefaults(id)])) as Look['palettes'],
})

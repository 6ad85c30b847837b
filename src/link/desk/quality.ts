import type { DeskQuality } from '@/link/desk/deskState'

export function setDeskQuality(_quality: DeskQuality): void {}

/*
 * Passes createStage to serveSurfaces as soon as the module loads.
 */
import { createStage } from '@/dancer/stage/drawStage'
import { serveSurfaces } from '@/look/canvas/serveSurfaces'

serveSurfaces(createStage)

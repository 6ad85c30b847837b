import { useEffect, useRef } from 'react'
import { orbitProgress, type StageFlight, stageLook } from '@/look/stage/flights'
import { OrbitRing } from '@/look/stage/OrbitRing'
import { startStage } from '@/look/stage/startStage'
import './stage.css'

/**
 * A planet that shows at a glance how the program is doing. It fills the width it is given.
 * @param props.variant "planet" leaves out the disk and the ring
 * @param props.downloadPercent 0 to 100
 */
export function PlanetStage({
  variant = 'hero',
  flight = 'steady',
  downloadPercent = 0,
}: {
  variant?: 'hero' | 'planet'
  flight?: StageFlight
  downloadPercent?: number
}) {
  const host = useRef<HTMLDivElement>(null)
  const planet = useRef<HTMLCanvasElement>(null)
  const disk = useRef<HTMLCanvasElement>(null)
  const stage = useRef<ReturnType<typeof startStage>>(undefined)
  const latest = useRef(stageLook(flight, downloadPercent))

  useEffect(() => {
    latest.current = stageLook(flight, downloadPercent)
    stage.current?.fly(latest.current)
  }, [flight, downloadPercent])
  useEffect(() => {
    if (!host.current || !planet.current) return undefined
    stage.current = startStage(host.current, planet.current, disk.current, latest.current)
    return () => stage.current?.stop()
  }, [variant])

  return (
    <div
      ref={host}
      className={`passport-stage passport-stage-${variant}`}
      data-flight={flight}
      data-progress={orbitProgress(flight, downloadPercent)}
      aria-hidden
    >
      {variant === 'hero' && <canvas ref={disk} className="passport-stage-disk" />}
      <canvas ref={planet} className="passport-stage-planet" />
      {variant === 'hero' && <OrbitRing flight={flight} downloadPercent={downloadPercent} />}
    </div>
  )
}

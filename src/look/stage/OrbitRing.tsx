/*
 * Draws the ring as SVG in a box of 100 by 100, with marks chosen by the flight. Connecting shows
 * a sweep, attention a small diamond at the top, and the update flights an arc whose length comes
 * from orbitProgress.
 */
import { useId } from 'react'
import { orbitProgress, type StageFlight } from '@/look/stage/flights'

/** Starts at the top and runs clockwise. */
const RING = 'M50 14A36 36 0 1 1 50 86A36 36 0 1 1 50 14'
/**
 * Its middle is (50, 14), the point where the ring's path begins, so it sits on the start of the
 * arc.
 */
const STAR = 'M50 7Q50.9 13.1 57 14Q50.9 14.9 50 21Q49.1 14.9 43 14Q49.1 13.1 50 7Z'

/**
 * The id comes from useId because url(#...) looks through the whole page, where two rings could
 * otherwise share one gradient. With pathLength 100 the first dash is the percentage itself.
 */
function Progress({ percent, star }: { percent: number; star: boolean }) {
  const gradient = useId()
  return (
    <>
      <linearGradient id={gradient} gradientUnits="userSpaceOnUse" x1="14" y1="86" x2="86" y2="14">
        <stop offset="0" className="passport-stage-orbit-from" />
        <stop offset="0.45" stopColor="#c288ff" />
        <stop offset="1" stopColor="#73e5ff" />
      </linearGradient>
      {percent > 0 && (
        <path
          className="passport-stage-orbit-progress"
          d={RING}
          pathLength="100"
          stroke={`url(#${gradient})`}
          strokeDasharray={`${percent} 100`}
        />
      )}
      {star && <path className="passport-stage-orbit-star" d={STAR} />}
    </>
  )
}

/** The thin ring around the planet, with marks of what goes on. */
export function OrbitRing({ flight, downloadPercent }: { flight: StageFlight; downloadPercent: number }) {
  // A download at 0 percent still gives a number, not undefined, so Progress is mounted but draws
  // no arc yet.
  const percent = orbitProgress(flight, downloadPercent)
  // The sweep's dash starts 6 past the top and is 19 long. It ends at 25, a quarter turn
  // clockwise, right where the dot at (86, 50) sits.
  return (
    <svg className="passport-stage-orbit" viewBox="0 0 100 100">
      <path className="passport-stage-orbit-track" d={RING} pathLength="100" />
      {flight === 'connecting' && (
        <g className="passport-stage-orbit-sweep">
          <path d={RING} pathLength="100" strokeDasharray="19 81" strokeDashoffset="-6" />
          <circle cx="86" cy="50" r="1.7" />
        </g>
      )}
      {flight === 'attention' && <path className="passport-stage-orbit-node" d="M50 10L54 14L50 18L46 14Z" />}
      {percent !== undefined && <Progress percent={percent} star={flight !== 'update-downloading'} />}
    </svg>
  )
}

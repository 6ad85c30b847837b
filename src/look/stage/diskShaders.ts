/** Places and colours one particle of the disk. `aSeed` holds four numbers from 0 to 1. */
export const DISK_VERTEX = `
attribute vec4 aSeed;
uniform float uTime, uFocal, uDist, uTilt, uDust, uAspect;
uniform vec3 uAccent, uSecondary, uPaper, uSilver;
varying vec4 vColor;

void main() {
  float r = mix(0.28, 1.05, aSeed.x);
  float angle = 6.2831853 * aSeed.y + uTime * 0.11 / pow(max(r, 0.18), 1.35);
  vec3 place = vec3(r * cos(angle), (aSeed.z - 0.5) * 0.055 * r, r * sin(angle));
  float up = place.y * cos(uTilt) - place.z * sin(uTilt);
  float away = uDist + place.y * sin(uTilt) + place.z * cos(uTilt);
  if (away < 0.35) {
    gl_Position = vec4(2.0, 2.0, 2.0, 1.0);
    gl_PointSize = 0.0;
    vColor = vec4(0.0);
    return;
  }
  gl_Position = vec4(place.x * uFocal / away / uAspect, up * uFocal / away, 0.0, 1.0);
  gl_PointSize = clamp(mix(1.2, 3.6, aSeed.w) * uFocal / away, 1.0, 7.0);

  float ring = smoothstep(0.28, 0.34, r) * (1.0 - smoothstep(0.36, 0.46, r));
  float inner = smoothstep(0.26, 0.38, r);
  float outer = 1.0 - smoothstep(0.82, 1.05, r);
  vec3 accent = mix(uAccent, uSecondary, 0.65 * smoothstep(0.44, 1.05, r));
  vec3 colour = mix(mix(uSilver, uPaper, aSeed.w), accent, 0.95 * ring + 0.25 * smoothstep(0.3, 0.55, r));
  float haze = mix(0.25, 1.0, pow(clamp(uDist / away, 0.0, 1.0), 2.2));
  vColor = vec4(colour, uDust * inner * outer * mix(0.28, 1.0, aSeed.w) * haze * (0.55 + 1.4 * ring));
}
`

/**
 * Makes each square point a soft round dot: `edge` is 0 in the middle, 1 halfway along a side and
 * about 1.41 in a corner, so the corners fade to nothing and are discarded. The colour is
 * multiplied by the opacity because the renderer's context expects premultiplied alpha and its
 * blending simply adds. `vColor` must keep the name and type it has in DISK_VERTEX, or the program
 * won't link. The precision line is needed, as fragment shaders have no default for floats.
 */
export const DISK_FRAGMENT = `
precision mediump float;
varying vec4 vColor;

void main() {
  float edge = 2.0 * length(gl_PointCoord - 0.5);
  float opacity = vColor.a * (1.0 - smoothstep(0.45, 1.0, edge));
  if (opacity < 0.01) discard;
  gl_FragColor = vec4(vColor.rgb * opacity, opacity);
}
`

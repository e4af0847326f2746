import { MOST, TABLE_WIDTH } from './glass-tiles';

export const glassVertexShader = `
attribute vec2 corner;
attribute vec4 list;
uniform vec2 size;
varying vec4 shapes;
void main() {
  shapes = list;
  gl_Position = vec4(corner.x / size.x * 2. - 1., 1. - corner.y / size.y * 2., 0., 1.);
}`;

/*
 * Every pixel asks how far it is from the nearest glass. It knows only the shapes that reach
 * its tile, and carries the slope along with the distance, so that it has to look once.
 */
export const glassFragmentShader = `
precision highp float;
uniform vec2 size;
uniform vec2 pixels;
uniform sampler2D table;
uniform float tableRows;
uniform vec2 grid;
uniform float spacing;
uniform float unit;
uniform float ground;
uniform float dots;
uniform float frost;
uniform float bezel;
varying vec4 shapes;

vec4 texel(float index) {
  float row = floor(index / ${TABLE_WIDTH}.);
  return texture2D(table, vec2((index - row * ${TABLE_WIDTH}. + .5) / ${TABLE_WIDTH}., (row + .5) / tableRows));
}

// Distance and its gradient travel together, so the surface's slope needs no further looks.
vec3 join(vec3 a, vec3 b, float softness) {
  float h = clamp(.5 + .5 * (b.x - a.x) / softness, 0., 1.);
  vec3 both = mix(b, a, h);
  both.x -= softness * h * (1. - h);
  return both;
}

vec3 body(vec2 p, vec4 place, vec4 form) {
  vec2 d = p - place.xy;
  vec2 slope = vec2(0.);
  if (place.w != 0.) {
    float far = max(length(d), .0001);
    float along = max(0., dot(d, form.xy) / far);
    slope = place.w * 10. * pow(along, 9.) * (form.xy - d / far * along) / far;
    d -= form.xy * place.w * pow(along, 10.);
  }
  vec3 edge;
  vec2 side = vec2(d.x < 0. ? -1. : 1., d.y < 0. ? -1. : 1.);
  vec2 q = abs(d) - form.zw + place.z;
  if (min(q.x, q.y) > 0.) {
    float far = max(length(q), .0001);
    edge = vec3(far - place.z, side * q / far);
  } else if (q.x > q.y) {
    edge = vec3(q.x - place.z, side.x, 0.);
  } else {
    edge = vec3(q.y - place.z, 0., side.y);
  }
  edge.yz -= slope * dot(form.xy, edge.yz);
  return edge;
}

// The curve as ((a t + b) t + c) t + d; the tile knows which stretch of it is near.
vec3 thread(vec2 p, vec4 ab, vec4 cd, vec2 stretch) {
  float t = stretch.x;
  float nearest = 1e9;
  for (int i = 0; i < 5; i++) {
    float at = mix(stretch.x, stretch.y, float(i) * .25);
    vec2 off = ((ab.xy * at + ab.zw) * at + cd.xy) * at + cd.zw - p;
    float far = dot(off, off);
    if (far < nearest) { nearest = far; t = at; }
  }
  for (int i = 0; i < 3; i++) {
    vec2 off = ((ab.xy * t + ab.zw) * t + cd.xy) * t + cd.zw - p;
    vec2 speed = (3. * ab.xy * t + 2. * ab.zw) * t + cd.xy;
    float curving = dot(speed, speed) + dot(off, 6. * ab.xy * t + 2. * ab.zw);
    t = clamp(t - dot(off, speed) / max(curving, .25 * dot(speed, speed) + .0001), stretch.x, stretch.y);
  }
  vec2 off = p - (((ab.xy * t + ab.zw) * t + cd.xy) * t + cd.zw);
  float far = max(length(off), .0001);
  return vec3(far - 6. * unit, off / far);
}

vec3 field(vec2 p) {
  vec3 glass = vec3(100000., 1., 0.);
  // Whole numbers again, whatever the way from the corners did to them.
  vec4 list = floor(shapes + .5);
  float at = list.x;
  for (int i = 0; i < ${MOST.bodies}; i++) {
    if (float(i) >= list.y) break;
    glass = join(glass, body(p, texel(at), texel(at + 1.)), 4. * unit);
    at += 2.;
  }
  for (int i = 0; i < ${MOST.threads}; i++) {
    if (float(i) >= list.z) break;
    glass = join(glass, thread(p, texel(at), texel(at + 1.), texel(at + 2.).xy), 6. * unit);
    at += 3.;
  }
  for (int i = 0; i < ${MOST.controls}; i++) {
    if (float(i) >= list.w) break;
    glass = join(glass, body(p, texel(at), texel(at + 1.)), 10. * unit);
    at += 2.;
  }
  return glass;
}

float fourth(float a) {
  return a * a * a * a;
}

float background(vec2 p) {
  vec2 cell = mod(p - grid, spacing) - spacing * .5;
  return mix(ground, dots, 1. - smoothstep(.85, 1.3, length(cell)));
}

void main() {
  vec2 p = vec2(gl_FragCoord.x, pixels.y - gl_FragCoord.y) * size / pixels;
  vec3 glass = field(p);
  vec2 normal = normalize(glass.yz + vec2(.00001));
  // 1 where the surface looks toward the light in the upper right, -1 on the far side.
  float facing = dot(normal, vec2(.5812, -.8137));
  bool day = ground > .5;

  // The shadow lies on the far side and has left the glass after 24 units.
  float s = max(glass.x, 0.) / unit;
  float faded = 1. - smoothstep(0., 24., s);
  float shadow = (.62 - .38 * facing) * (day ? .1 : .3) * faded * faded;
  if (glass.x > 0.) {
    gl_FragColor = vec4(0., 0., 0., shadow);
    return;
  }

  // Past the bezel glass is flat: nothing bends, nothing shines.
  float depth = -glass.x;
  if (depth >= bezel) {
    gl_FragColor = vec4(vec3(mix(mix(background(p), ground, frost), 1., .015)), 1.);
    return;
  }

  float t = depth / bezel;
  float next = min(t + .001, 1.);
  float height = sqrt(sqrt(1. - fourth(1. - t)));
  float rise = (sqrt(sqrt(1. - fourth(1. - next))) - height) / .001;
  // Slopes and sines alone: angles would have to be looked up.
  float slope = rise * 32. * unit / bezel;
  float refracted = slope / sqrt(1. + slope * slope) / 1.5;
  float shift = height * 32. * unit * (slope - refracted / sqrt(1. - refracted * refracted));

  // Bent dots show in the curve of a bubble. Squeezed further out, or in a thread, they would look like dust.
  float light = mix(ground, background(p - normal * shift), smoothstep(.4, .8, t) * (1. - frost * smoothstep(.5, 1., t)));

  // The wall of the glass, seen edge on; then light: sharp where it enters, soft where it gathers.
  float wall = 1. - smoothstep(0., .62 * bezel, depth);
  float rim = 1. - smoothstep(0., .36 * bezel, depth);
  light *= 1. - .1 * wall * wall;
  if (day) light -= (.2 - .08 * facing) * (1. - smoothstep(0., 2.4 * unit, depth));
  float line = smoothstep(0., 2.5 * unit, depth) * (1. - smoothstep(2.5 * unit, 6. * unit, depth));
  light += (day ? .3 : .5) * fourth(max(facing, 0.)) * max(line, rim * rim);
  light += (day ? .14 : .3) * max(-facing, 0.) * max(-facing, 0.) * rim * rim;
  light += (day ? .05 : .07) * max(-facing, 0.) * (1. - t) * (1. - t);
  light += (day ? 0. : .12) * rim * rim;
  light = mix(light, 1., .015);

  // The edge lies over its own shadow: without it a thin bright line would part the two.
  float cover = smoothstep(0., 1.5, depth);
  float alpha = cover + shadow * (1. - cover);
  gl_FragColor = vec4(vec3(light * cover / alpha), alpha);
}`;

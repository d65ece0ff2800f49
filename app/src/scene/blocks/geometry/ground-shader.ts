// Shader code for the ground. It multiplies colours with factors whose mean is about 1. Each detail fades to this mean
// before it gets smaller than a pixel, so that nothing flickers from afar and each surface keeps its colour. Values
// were chosen by eye.

const FUNCTIONS = /* glsl */ `
uniform sampler2D groundNoise;
uniform sampler2D groundMap;
uniform sampler2D groundWear;
uniform vec4 groundFrame;
uniform vec4 groundWearFrame;
uniform vec2 groundAxis;
uniform vec3 groundCountry;
uniform float groundNight;

float groundHash(vec2 cell) {
  vec3 p = fract(cell.xyx * 0.1031);
  p += dot(p, p.yzx + 33.33);
  return fract((p.x + p.y) * p.z);
}

/**
 * Returns a factor for the ground's colour that makes it look like small fields with low banks of earth between them.
 * The fields' direction varies by region.
 */
vec3 groundFields(vec2 plan, float pixel, vec2 bend) {
  if (pixel > 40.0) return vec3(1.0);
  vec2 region = floor((plan + 900.0 * (bend - 0.5)) / 1150.0);
  float turn = 1.1 * (groundHash(region) - 0.5);
  vec2 place = mat2(cos(turn), -sin(turn), sin(turn), cos(turn)) * plan;
  place += 90.0 * (bend - 0.5); // bends the borders of the fields
  vec2 size = mix(vec2(70.0, 34.0), vec2(150.0, 58.0), vec2(groundHash(region + 7.0), groundHash(region + 3.0)));
  float row = floor(place.y / size.y);
  place.x += 140.0 * groundHash(vec2(row, region.x));
  float pick = groundHash(vec2(floor(place.x / size.x), row) + 31.0 * region);
  vec3 tone = pick < 0.28 ? vec3(0.80, 0.96, 0.72) // rice
    : pick < 0.52 ? vec3(1.02, 1.07, 0.92)
    : pick < 0.74 ? vec3(1.20, 1.05, 0.98) // fallow
    : pick < 0.90 ? vec3(0.92, 0.90, 1.02)
    : vec3(0.74, 0.84, 1.15); // under water
  vec2 edge = (0.5 - abs(fract(place / size) - 0.5)) * size;
  float bank = (1.0 - smoothstep(1.0, 1.2 + pixel, min(edge.x, edge.y))) * (1.0 - smoothstep(1.5, 6.0, pixel));
  return mix(vec3(1.0), tone * (1.0 - 0.16 * bank), 0.8 * (1.0 - smoothstep(12.0, 40.0, pixel)));
}`;

/** Variation of the colours of fields and woods. */
const COUNTRYSIDE = /* glsl */ `
vec3 groundCountryside(vec2 plan, float height, float pixel, vec3 broad, vec3 fine) {
  vec3 tone = groundFields(plan, pixel, broad.rg) * (0.84 + 0.32 * fine.g);
  float wooded = smoothstep(45.0, 130.0, height + 60.0 * (broad.b - 0.5));
  return mix(tone, vec3(0.62, 0.72, 0.60) + 0.62 * fine.r * broad.g, wooded);
}`;
const COUNTRYSIDE_TONE = 'groundCountryside(groundPlan, vScenePlace.y, groundPixel, groundBroad, groundFine)';

const VARIABLES = /* glsl */ `
vec2 groundPlan = vScenePlace.xz;
float groundPixel = max(length(dFdx(groundPlan)), length(dFdy(groundPlan))); // metres on the ground per pixel
vec4 groundHere = texture2D(groundMap, (groundPlan - groundFrame.xy) * groundFrame.zw);
vec3 groundBroad = texture2D(groundNoise, groundPlan / 1730.0).rgb;
vec3 groundFine = texture2D(groundNoise, mat2(0.8, 0.6, -0.6, 0.8) * groundPlan / 190.0).rgb;
vec2 groundLaid = vec2(dot(groundPlan, groundAxis), dot(groundPlan, vec2(-groundAxis.y, groundAxis.x)));`;

/**
 * The light of street lamps and floodlights on the ground. There are too many for real lights, so the ground emits what
 * it would reflect.
 */
const NIGHT = /* glsl */ `
// colours look weak in the light of lamps
vec3 groundPale = mix(diffuseColor.rgb, vec3(dot(diffuseColor.rgb, vec3(0.3, 0.5, 0.2))), 0.6);
totalEmissiveRadiance += groundPale * groundNight
  * (groundHere.r * groundHere.r * vec3(1.0, 0.60, 0.26) * GROUND_STREET + groundHere.g * vec3(1.0, 0.86, 0.66) * 0.48);`;

export const GROUND_SHADER = { functions: FUNCTIONS + COUNTRYSIDE, variables: VARIABLES, night: NIGHT };

const PAVEMENT = /* glsl */ `
float groundWet = 1.0 - smoothstep(0.4, 0.6, roughness); // the weather code lowers the roughness in rain
float groundPuddle = groundWet * smoothstep(0.40, 0.66, groundFine.g);
diffuseColor.rgb *= 1.0 - 0.24 * groundWet - 0.12 * groundPuddle;
float groundTyres = texture2D(groundWear, (groundPlan - groundWearFrame.xy) * groundWearFrame.zw).r;
diffuseColor.rgb *= (0.90 + 0.12 * groundBroad.r + 0.08 * groundFine.g) * (1.0 - 0.42 * groundTyres * (0.6 + 0.8 * groundFine.r));`;

/** The sky's reflection on flat ground, which is strongest at a low angle of view. */
const MIRRORED_SKY = /* glsl */ `
vec3 groundSky = vec3(0.0);
#if NUM_HEMI_LIGHTS > 0
  for (int i = 0; i < NUM_HEMI_LIGHTS; i++) groundSky += hemisphereLights[i].skyColor;
#endif
float groundGrazing = pow(1.0 - clamp(dot(geometryNormal, geometryViewDir), 0.0, 1.0), 4.0);`;

const WET_SHINE = /* glsl */ `
if (groundWet > 0.0) {${MIRRORED_SKY}
  reflectedLight.indirectSpecular += groundSky * groundGrazing * (0.16 * groundWet + 0.16 * groundPuddle);
}`;

const WATER = {
  surface: /* glsl */ `
      vec2 groundBeyond = max(abs((groundPlan - groundFrame.xy) * groundFrame.zw - 0.5) - 0.5, 0.0);
      float groundDeep = max(smoothstep(0.45, 1.0, groundHere.a), smoothstep(0.0, 0.05, max(groundBeyond.x, groundBeyond.y)));
      diffuseColor.rgb *= mix(vec3(1.75, 1.30, 0.95), vec3(0.72, 0.84, 0.92), groundDeep); // silt near the shore
      diffuseColor.rgb *= 0.90 + 0.20 * texture2D(groundNoise, groundLaid / vec2(5200.0, 1300.0)).g;`,
  light: /* glsl */ `${MIRRORED_SKY}
      // squared, so that the reflection is weaker and bluer under a dark sky
      reflectedLight.indirectSpecular += groundSky * groundSky * vec3(0.08, 0.105, 0.125) * groundGrazing;`,
};

/** Concrete slabs of 7.5 m, laid in wide lanes. */
const SLABS = {
  light: WET_SHINE,
  surface: /* glsl */ `${PAVEMENT}
      if (groundPixel < 25.0) {
        vec2 slab = groundLaid / 7.5;
        diffuseColor.rgb *= 1.0 + 0.08 * (groundHash(floor(slab / vec2(24.0, 5.0)) + 0.5) - 0.5)
          * (1.0 - smoothstep(8.0, 25.0, groundPixel));
        if (groundPixel < 8.0) {
          vec2 joint = (0.5 - abs(fract(slab) - 0.5)) * 7.5;
          float gap = 1.0 - smoothstep(0.05, 0.10 + groundPixel, min(joint.x, joint.y));
          diffuseColor.rgb *= 1.0 - 0.13 * gap * (1.0 - smoothstep(0.5, 2.5, groundPixel));
          diffuseColor.rgb *= 1.0 + 0.07 * (groundHash(floor(slab)) - 0.5) * (1.0 - smoothstep(1.5, 5.0, groundPixel));
          float oil = smoothstep(0.66, 0.95, groundFine.b) * (1.0 - smoothstep(2.0, 8.0, groundPixel));
          diffuseColor.rgb *= 1.0 - 0.16 * oil;
        }
      }`,
};

/** Draws mowing stripes and dry patches: changes `groundColour` on the airfield. */
const MOWN_AIRFIELD = /* glsl */ `
      if (groundHere.b > 0.0) {
        // a light and a dark stripe are 36 m wide together
        float stripe = sin(groundLaid.y * 0.1745) * (1.0 - smoothstep(5.0, 16.0, groundPixel));
        groundColour *= (1.0 + 0.045 * stripe) * (0.86 + 0.28 * groundFine.r);
        groundColour *= mix(vec3(1.0), vec3(1.24, 1.08, 0.94), smoothstep(0.55, 0.85, groundBroad.r));
        groundColour *= mix(vec3(1.0), vec3(0.86, 0.94, 1.0), smoothstep(0.50, 0.84, groundBroad.b));
      }`;

export type GroundShaderCode = {
  /** GLSL code that changes `diffuseColor`, the ground's colour. */
  surface: string;
  /**
   * How far this layer is moved away from the camera, in millionths of the depth range. Flat layers lie centimetres
   * apart, and without this the lower ones would show through from afar.
   */
  depth: number;
  /**
   * Factor for the light of street lamps. It is larger for roads, because the lamps stand beside them. Defaults to 1.
   */
  street?: number;
  /** GLSL code that adds to the light reflected by the ground. */
  light?: string;
};

export const GROUND_KINDS = {
  /** Grass on the airfield, small fields beyond it. */
  open: {
    depth: 12,
    surface: /* glsl */ `
      vec3 groundColour = diffuseColor.rgb;
      ${MOWN_AIRFIELD}
      if (groundHere.b < 1.0) groundColour = mix(groundCountry * ${COUNTRYSIDE_TONE}, groundColour, groundHere.b);
      diffuseColor.rgb = groundColour;`,
  },
  /**
   * The plain around a city: grass on the airfield, paved where lamps shine and along the water, elsewhere fields and
   * woods.
   */
  town: {
    depth: 12,
    surface: /* glsl */ `
      vec3 groundColour = diffuseColor.rgb;
      float groundQuay = smoothstep(0.01, 0.10, groundHere.a) * (1.0 - smoothstep(1.0, 12.0, vScenePlace.y));
      float groundBuilt = max(smoothstep(0.03, 0.30, groundHere.r), groundQuay);
      vec3 groundLand = groundColour * mix(${COUNTRYSIDE_TONE}, vec3(1.04, 0.88, 1.60) * (0.72 + 0.36 * groundFine.b), groundBuilt);
      ${MOWN_AIRFIELD}
      diffuseColor.rgb = mix(groundLand, groundColour, groundHere.b);`,
  },
  /** One surface for airfield, fields, woods and towns. Dark vertex colours mean woods, grey ones towns. */
  plateau: {
    depth: 12,
    surface: /* glsl */ `
      vec3 groundColour = diffuseColor.rgb;
      float groundWooded = 1.0 - smoothstep(0.09, 0.125, groundColour.r);
      float groundBuilt = smoothstep(0.56, 0.74, groundColour.b / groundColour.g);
      vec3 groundTone = mix(${COUNTRYSIDE_TONE}, vec3(0.42 + 0.60 * groundFine.r + 0.5 * groundBroad.g * groundFine.g), groundWooded);
      vec3 groundLand = groundColour * mix(groundTone, vec3(0.56 + 0.44 * groundFine.b), groundBuilt);
      ${MOWN_AIRFIELD}
      diffuseColor.rgb = mix(groundLand, groundColour, groundHere.b);`,
  },
  lawn: { depth: 7, surface: 'diffuseColor.rgb *= 0.80 + 0.24 * groundFine.r + 0.10 * groundBroad.g;' },
  /**
   * Ground of a city between hills: grass on the airfield, forest on the hills, built-up elsewhere. Built-up areas are
   * recognized by the light of their street lamps.
   */
  basin: {
    depth: 12,
    surface: /* glsl */ `
      float groundStripe = sin(groundLaid.y * 0.1745) * (1.0 - smoothstep(5.0, 16.0, groundPixel)) * groundHere.b;
      float groundWooded = smoothstep(4.0, 45.0, vScenePlace.y + 14.0 * (groundFine.b - 0.5));
      float groundBuilt = smoothstep(0.04, 0.35, groundHere.r) * (1.0 - groundHere.b) * (1.0 - groundWooded);
      diffuseColor.rgb *= (1.0 + 0.045 * groundStripe) * (0.86 + 0.28 * groundFine.r);
      diffuseColor.rgb *= mix(vec3(1.0), vec3(1.16, 1.0, 1.62), groundBuilt);
      diffuseColor.rgb *= mix(vec3(1.0), vec3(0.42, 0.56, 0.42) + 0.55 * groundFine.g * groundBroad.g, groundWooded);`,
  },
  /** Hills and farmland, whose meshes have vertex colours. */
  hills: { depth: 12, surface: `diffuseColor.rgb *= ${COUNTRYSIDE_TONE};` },
  fields: { depth: 7, surface: `diffuseColor.rgb *= ${COUNTRYSIDE_TONE};` },
  woods: {
    depth: 7,
    surface: 'diffuseColor.rgb *= 0.52 + 0.60 * groundFine.r + 0.36 * groundBroad.g * groundFine.g * 2.0;',
  },
  park: { depth: 7, surface: 'diffuseColor.rgb *= 0.74 + 0.30 * groundFine.r + 0.22 * groundBroad.g;' },
  water: { ...WATER, depth: 6 },
  /** Ponds, which are drawn below larger waters. */
  pond: { ...WATER, depth: 9 },
  concrete: { ...SLABS, depth: 3 },
  /** Concrete on top of other concrete. */
  overlay: { ...SLABS, depth: 2 },
  /** Concrete whose material already has a shader patch that draws the joints between the slabs. */
  panels: { depth: 3, surface: PAVEMENT, light: WET_SHINE },
  /**
   * Lines on pavement. Street lamps light them less than `paving` (see `street`), because pale paint would look too
   * bright.
   */
  paint: { depth: 0, surface: '', street: 2 },
  /** Earth below the grass, visible where the ground is cut open. */
  earth: { depth: 20, surface: '' },
  paving: { depth: 1, surface: PAVEMENT, light: WET_SHINE, street: 4 },
} satisfies Record<string, GroundShaderCode>;

export type GroundKind = keyof typeof GROUND_KINDS;

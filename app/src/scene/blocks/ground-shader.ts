// What makes the ground look alive. All tones are factors with a mean of about 1 and go over into it before they are
// smaller than a pixel, so that nothing flickers from afar and each surface keeps the colour of its table. By eye.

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

/** Small fields between low banks, turned a little differently in every neighbourhood. */
vec3 groundFields(vec2 plan, float pixel, vec2 bend) {
  vec2 region = floor((plan + 900.0 * (bend - 0.5)) / 1150.0);
  float turn = 1.1 * (groundHash(region) - 0.5);
  vec2 place = mat2(cos(turn), -sin(turn), sin(turn), cos(turn)) * plan;
  vec2 size = vec2(mix(75.0, 150.0, groundHash(region + 7.0)), 44.0);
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
  return mix(vec3(1.0), tone * (1.0 - 0.22 * bank), 0.8 * (1.0 - smoothstep(12.0, 40.0, pixel)));
}`;

const PLACE = /* glsl */ `
vec2 groundPlan = vScenePlace.xz;
float groundPixel = max(length(dFdx(groundPlan)), length(dFdy(groundPlan))); // metres
vec4 groundHere = texture2D(groundMap, (groundPlan - groundFrame.xy) * groundFrame.zw);
vec3 groundBroad = texture2D(groundNoise, groundPlan / 1730.0).rgb;
vec3 groundFine = texture2D(groundNoise, mat2(0.8, 0.6, -0.6, 0.8) * groundPlan / 190.0).rgb;
vec2 groundLaid = vec2(dot(groundPlan, groundAxis), dot(groundPlan, vec2(-groundAxis.y, groundAxis.x)));`;

/** Lamps that are too many to be lights: the ground gives back what it would catch of them. */
const NIGHT = /* glsl */ `
vec3 groundPale = mix(diffuseColor.rgb, vec3(dot(diffuseColor.rgb, vec3(0.3, 0.5, 0.2))), 0.6); // lamps know few colours
totalEmissiveRadiance += groundPale * groundNight
  * (groundHere.r * groundHere.r * vec3(1.0, 0.60, 0.26) * GROUND_STREET + groundHere.g * vec3(1.0, 0.86, 0.66) * 0.34);`;

export const GROUND_SHADER = { functions: FUNCTIONS, place: PLACE, night: NIGHT };

const COUNTRYSIDE = /* glsl */ `
vec3 groundWild = groundFields(groundPlan, groundPixel, groundBroad.rg) * (0.84 + 0.32 * groundFine.g);
float groundWooded = smoothstep(45.0, 130.0, vScenePlace.y + 60.0 * (groundBroad.b - 0.5));
groundWild = mix(groundWild, vec3(0.62, 0.72, 0.60) + 0.62 * groundFine.r * groundBroad.g, groundWooded);`;

const PAVEMENT = /* glsl */ `
float groundTyres = texture2D(groundWear, (groundPlan - groundWearFrame.xy) * groundWearFrame.zw).r;
diffuseColor.rgb *= (0.90 + 0.12 * groundBroad.r + 0.08 * groundFine.g) * (1.0 - 0.42 * groundTyres * (0.6 + 0.8 * groundFine.r));`;

const WATER = {
  surface: /* glsl */ `
      vec2 groundBeyond = max(abs((groundPlan - groundFrame.xy) * groundFrame.zw - 0.5) - 0.5, 0.0);
      float groundDeep = max(smoothstep(0.45, 1.0, groundHere.a), smoothstep(0.0, 0.05, max(groundBeyond.x, groundBeyond.y)));
      diffuseColor.rgb *= mix(vec3(1.75, 1.30, 0.95), vec3(0.72, 0.84, 0.92), groundDeep); // silt near the shore
      diffuseColor.rgb *= 0.90 + 0.20 * texture2D(groundNoise, groundLaid / vec2(5200.0, 1300.0)).g;`,
  light: /* glsl */ `
      #if NUM_HEMI_LIGHTS > 0
        float groundGrazing = pow(1.0 - clamp(dot(geometryNormal, geometryViewDir), 0.0, 1.0), 4.0);
        vec3 groundSky = vec3(0.0);
        for (int i = 0; i < NUM_HEMI_LIGHTS; i++) groundSky += hemisphereLights[i].skyColor;
        // a dark sky is bluer than its light
        reflectedLight.indirectSpecular += groundSky * groundSky * vec3(0.12, 0.15, 0.17) * groundGrazing;
      #endif`,
};

export type GroundCode = {
  /** Changes `diffuseColor`. */
  surface: string;
  /** Flat layers lie centimetres apart: the lower ones step back, or they would break through from afar. */
  depth: number;
  /** How much of the street lamps' light falls here: they stand along roads. */
  street?: number;
  /** Adds to the light that comes back. */
  light?: string;
};

export const GROUND_KINDS = {
  /** Grass: mown on the airfield, small fields beyond it. */
  open: {
    depth: 5,
    surface: /* glsl */ `${COUNTRYSIDE}
      float groundStripe = sin(groundLaid.y * 0.1745) * (1.0 - smoothstep(5.0, 16.0, groundPixel)); // 36 m for two
      vec3 groundLawn = vec3(1.0 + 0.045 * groundStripe) * (0.86 + 0.28 * groundFine.r);
      groundLawn *= mix(vec3(1.0), vec3(1.24, 1.08, 0.94), smoothstep(0.55, 0.85, groundBroad.r));
      groundLawn *= mix(vec3(1.0), vec3(0.86, 0.94, 1.0), smoothstep(0.50, 0.84, groundBroad.b));
      diffuseColor.rgb = mix(groundCountry * groundWild, diffuseColor.rgb * groundLawn, groundHere.b);`,
  },
  /** Hills and farmland, which have colours of their own. */
  hills: { depth: 5, surface: `${COUNTRYSIDE}\ndiffuseColor.rgb *= groundWild;` },
  fields: { depth: 3, surface: `${COUNTRYSIDE}\ndiffuseColor.rgb *= groundWild;` },
  woods: {
    depth: 3,
    surface: 'diffuseColor.rgb *= 0.52 + 0.60 * groundFine.r + 0.36 * groundBroad.g * groundFine.g * 2.0;',
  },
  park: { depth: 3, surface: 'diffuseColor.rgb *= 0.74 + 0.30 * groundFine.r + 0.22 * groundBroad.g;' },
  water: { ...WATER, depth: 3 },
  /** Water that larger waters may cover. */
  pond: { ...WATER, depth: 4 },
  /** Slabs of 7.5 m, laid in wide lanes. */
  concrete: {
    depth: 2,
    surface: /* glsl */ `${PAVEMENT}
      vec2 groundSlab = groundLaid / 7.5;
      vec2 groundJoint = (0.5 - abs(fract(groundSlab) - 0.5)) * 7.5;
      float groundGap = 1.0 - smoothstep(0.05, 0.10 + groundPixel, min(groundJoint.x, groundJoint.y));
      diffuseColor.rgb *= 1.0 - 0.13 * groundGap * (1.0 - smoothstep(0.5, 2.5, groundPixel));
      diffuseColor.rgb *= 1.0 + 0.07 * (groundHash(floor(groundSlab)) - 0.5) * (1.0 - smoothstep(1.5, 5.0, groundPixel));
      diffuseColor.rgb *= 1.0 + 0.08 * (groundHash(floor(groundSlab / vec2(24.0, 5.0)) + 0.5) - 0.5)
        * (1.0 - smoothstep(8.0, 25.0, groundPixel));
      diffuseColor.rgb *= 1.0 - 0.16 * smoothstep(0.66, 0.95, groundFine.b) * (1.0 - smoothstep(2.0, 8.0, groundPixel)); // oil`,
  },
  paving: { depth: 1, surface: PAVEMENT, street: 4 },
} satisfies Record<string, GroundCode>;

export type GroundKind = keyof typeof GROUND_KINDS;

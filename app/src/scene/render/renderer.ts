import {
  Color,
  CustomToneMapping,
  DirectionalLight,
  DoubleSide,
  Fog,
  HemisphereLight,
  type Mesh,
  MOUSE,
  type Object3D,
  PCFShadowMap,
  PerspectiveCamera,
  Scene,
  ShaderChunk,
  SRGBColorSpace,
  TOUCH,
  WebGLRenderer,
} from 'three';
import { isDrawnInSoftware } from '../../runtime/page/software-drawing';
import { measureViewport } from '../../runtime/page/viewport-size';
import { type ScenePoint, solveCameraFraming } from '../camera/framing';
import { createSceneControls, type SceneControls } from '../camera/orbit-controls';
import type { RenderProfile } from '../contracts/render-profile';
import { installToneCurve } from '../environment/tone-mapping';
import { type BesideCanvas, drawBesideCanvas } from './beside-canvas';

/** The haze of a clear day; the weather takes over where it is known. */
const HAZE = { color: 0xc1cbd5, nearM: 10_000, farM: 18_000 };
const EXPOSURE = 1.15;
const LENS = { fovDeg: 38, nearM: 5, farM: 22_000 };
/** Farther than the distance of the first view, by which everything stays in sight. */
const REACH = { far: 2.5, maxDistance: 1.8, minMaxDistanceM: 12_000 };
/** The camera never reaches the horizon and never quite looks straight down. */
const POLAR_ANGLES = { min: 0.01, max: Math.PI / 2 - 0.08 };
const SUN_SHADOW = { left: -2500, right: 2500, top: 2100, bottom: -2100, near: 100, far: 8000 };

export type SceneStage = {
  renderer: WebGLRenderer;
  /** Only without a graphics card. */
  beside: BesideCanvas | undefined;
  scene: Scene;
  camera: PerspectiveCamera;
  controls: SceneControls;
  ambient: HemisphereLight;
  sun: DirectionalLight;
  /** The canvas in CSS pixels, kept up to date when it changes. */
  viewport: { width: number; height: number };
  /** What the first view and the overviews of the airport show. */
  framingPoints: readonly ScenePoint[];
};

export type SceneStageOptions = {
  canvas: HTMLCanvasElement;
  profileFor(viewport: SceneStage['viewport']): Pick<RenderProfile, 'pixelRatio' | 'shadows'>;
  framingPoints: readonly ScenePoint[];
};

/** The empty scene of an airport: renderer, camera on the whole airport, controls still off, and a day's light. */
export function createSceneStage({ canvas, profileFor, framingPoints }: SceneStageOptions): SceneStage {
  const viewport = measureViewport(canvas);
  const isSoftware = isDrawnInSoftware(canvas.ownerDocument);
  const renderer = createRenderer(canvas, profileFor(viewport), isSoftware);
  renderer.setSize(viewport.width, viewport.height, false);
  const beside = isSoftware ? drawBesideCanvas(renderer) : undefined;

  const scene = new Scene();
  scene.background = new Color(HAZE.color);
  scene.fog = new Fog(HAZE.color, HAZE.nearM, HAZE.farM);

  const aspect = viewport.width / viewport.height;
  const framing = solveCameraFraming(framingPoints, { aspect, fov: LENS.fovDeg });
  const camera = new PerspectiveCamera(
    LENS.fovDeg,
    aspect,
    LENS.nearM,
    Math.max(LENS.farM, framing.distance * REACH.far),
  );
  camera.position.set(...framing.position);
  const controls = createSceneControls(camera, canvas);
  controls.target.set(...framing.target);
  Object.assign(controls, {
    enabled: false,
    enableDamping: true,
    dampingFactor: 0.08,
    minDistance: 90,
    maxDistance: Math.max(REACH.minMaxDistanceM, framing.distance * REACH.maxDistance),
    minPolarAngle: POLAR_ANGLES.min,
    maxPolarAngle: POLAR_ANGLES.max,
    mouseButtons: { LEFT: MOUSE.ROTATE, MIDDLE: MOUSE.DOLLY, RIGHT: MOUSE.PAN },
    touches: { ONE: TOUCH.ROTATE, TWO: TOUCH.DOLLY_PAN },
    panSpeed: 0.7,
    rotateSpeed: 0.65,
  } satisfies Partial<SceneControls>);
  controls.update();

  const ambient = new HemisphereLight(0xd7e7fc, 0x8e9399, 1.6);
  const sun = createSun();
  scene.add(ambient, sun, sun.target);
  return { renderer, beside, scene, camera, controls, ambient, sun, viewport, framingPoints };
}

/**
 * Glass that is seen from both sides is drawn once. The renderer would draw its back and its front apart, and look up
 * both shaders anew in every frame.
 */
export function drawGlassOnce(root: Object3D): void {
  root.traverse((object) => {
    const { material } = object as Partial<Mesh>;
    for (const entry of Array.isArray(material) ? material : material ? [material] : []) {
      if (entry.transparent && entry.side === DoubleSide) entry.forceSinglePass = true;
    }
  });
}

function createRenderer(
  canvas: HTMLCanvasElement,
  { pixelRatio, shadows }: Pick<RenderProfile, 'pixelRatio' | 'shadows'>,
  isSoftware: boolean,
): WebGLRenderer {
  const renderer = new WebGLRenderer({
    canvas,
    antialias: !isSoftware, // there it takes longer than all the rest
    logarithmicDepthBuffer: true, // from a wheel to the hills behind the city
    powerPreference: 'default',
  });
  // Both questions wait until the graphics process has done all that it was told before.
  renderer.extensions.has('WEBGL_multi_draw');
  renderer.debug.checkShaderErrors = '__THREE_DEVTOOLS__' in globalThis; // only where somebody reads the answer, as our checks do
  renderer.setPixelRatio(pixelRatio);
  renderer.outputColorSpace = SRGBColorSpace;
  installToneCurve();
  leaveOutDarkLights();
  if (isSoftware) askShadowsOnce();
  renderer.toneMapping = CustomToneMapping;
  renderer.toneMappingExposure = EXPOSURE;
  renderer.shadowMap.enabled = shadows;
  renderer.shadowMap.type = PCFShadowMap;
  return renderer;
}

/** Of the spotlights, which have neither shadows nor pictures here, the dark ones come last (`putDarkSpotsLast`). */
const LIT_SPOTS = /* glsl */ `for ( int i = 0; i < NUM_SPOT_LIGHTS; i ++ ) {
		if ( spotLights[ i ].color == vec3( 0.0 ) ) break;
		getSpotLightInfo( spotLights[ i ], geometryPosition, directLight );
		RE_Direct( directLight, geometryPosition, geometryNormal, geometryViewDir, geometryClearcoatNormal, material, reflectedLight );
	}`;

/** At night most real lights are dark or reach no farther than a gate: where one adds nothing, it is not worked out. */
function leaveOutDarkLights(): void {
  const everySpot = /#pragma unroll_loop_start\s+for \( int i = 0; i < NUM_SPOT_LIGHTS;[\s\S]*?#pragma unroll_loop_end/;
  const shade = '\t\tRE_Direct( directLight,';
  const shadeIfLit = '\t\tif ( directLight.visible ) RE_Direct( directLight,';
  ShaderChunk.lights_fragment_begin = ShaderChunk.lights_fragment_begin
    .replace(everySpot, LIT_SPOTS)
    .replaceAll(shade, shadeIfLit);
}

/** Without a graphics card, five questions for the shadow at each pixel take a tenth of a picture. One has soft edges, too. */
function askShadowsOnce(): void {
  const fiveTimes = /vec2 texelSize = vec2\( 1\.0 \) \/ shadowMapSize;[\s\S]*?\) \* 0\.2;/;
  ShaderChunk.shadowmap_pars_fragment = ShaderChunk.shadowmap_pars_fragment.replace(
    fiveTimes,
    'shadow = texture( shadowMap, shadowCoord.xyz );',
  );
}

function createSun(): DirectionalLight {
  const sun = new DirectionalLight(0xfff7ee, 2.3);
  sun.position.set(-1800, 3200, -1700);
  sun.castShadow = true;
  sun.shadow.mapSize.set(2048, 2048);
  Object.assign(sun.shadow.camera, SUN_SHADOW);
  sun.shadow.bias = -0.00015;
  sun.shadow.normalBias = 0.6;
  return sun;
}

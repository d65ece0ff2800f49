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
import { type OffscreenFrame, renderOffscreen } from './offscreen-frame';

/** The haze of a clear day, until the weather is known. */
const CLEAR_HAZE = { color: 0xc1cbd5, nearM: 10_000, farM: 18_000 };
const EXPOSURE = 1.15;
const LENS = { fovDeg: 38, nearM: 5, farM: 22_000 };
/**
 * Limits of the camera, as multiples of its distance in the first view, so that the whole airport stays visible: how
 * far it sees (`far`) and how far it can move away (`maxDistance`).
 */
const VIEW_DISTANCE = { far: 2.5, maxDistance: 1.8 };
/** The camera can always move this far away from the point that it orbits, also at a small airport. */
const MIN_MAX_DISTANCE_M = 12_000;
/** The camera always stays above the horizon and never looks exactly straight down. */
const POLAR_ANGLES = { min: 0.01, max: Math.PI / 2 - 0.08 };
const SUN_SHADOW = { left: -2500, right: 2500, top: 2100, bottom: -2100, near: 100, far: 8000 };

export type SceneStage = {
  renderer: WebGLRenderer;
  /** Set only without a graphics card. */
  offscreenFrame: OffscreenFrame | undefined;
  scene: Scene;
  camera: PerspectiveCamera;
  controls: SceneControls;
  ambient: HemisphereLight;
  sun: DirectionalLight;
  /** Size of the canvas in CSS pixels, updated when it changes. */
  viewport: { width: number; height: number };
  /** Points that must be visible in the first view and in overviews of the airport. */
  framingPoints: readonly ScenePoint[];
};

export type SceneStageOptions = {
  canvas: HTMLCanvasElement;
  profileFor(viewport: SceneStage['viewport']): Pick<RenderProfile, 'pixelRatio' | 'shadows'>;
  framingPoints: readonly ScenePoint[];
};

/**
 * Creates the empty scene of an airport: the renderer, a camera that shows the whole airport, disabled controls, and
 * daylight.
 */
export function createSceneStage({ canvas, profileFor, framingPoints }: SceneStageOptions): SceneStage {
  const viewport = measureViewport(canvas);
  const isSoftwareRendered = isDrawnInSoftware(canvas.ownerDocument);
  const renderer = createRenderer(canvas, profileFor(viewport), isSoftwareRendered);
  renderer.setSize(viewport.width, viewport.height, false);
  const offscreenFrame = isSoftwareRendered ? renderOffscreen(renderer) : undefined;

  const scene = new Scene();
  scene.background = new Color(CLEAR_HAZE.color);
  scene.fog = new Fog(CLEAR_HAZE.color, CLEAR_HAZE.nearM, CLEAR_HAZE.farM);

  const aspect = viewport.width / viewport.height;
  const framing = solveCameraFraming(framingPoints, { aspect, fov: LENS.fovDeg });
  const camera = new PerspectiveCamera(
    LENS.fovDeg,
    aspect,
    LENS.nearM,
    Math.max(LENS.farM, framing.distance * VIEW_DISTANCE.far),
  );
  camera.position.set(...framing.position);
  const controls = createSceneControls(camera, canvas);
  controls.target.set(...framing.target);
  Object.assign(controls, {
    enabled: false,
    enableDamping: true,
    dampingFactor: 0.08,
    minDistance: 90,
    maxDistance: Math.max(MIN_MAX_DISTANCE_M, framing.distance * VIEW_DISTANCE.maxDistance),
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
  return { renderer, offscreenFrame, scene, camera, controls, ambient, sun, viewport, framingPoints };
}

/**
 * Draws transparent two-sided materials in one pass. By default, three.js draws their back and front separately, and
 * looks up both shader programs again in every frame.
 */
export function drawTransparentInOnePass(root: Object3D): void {
  root.traverse((object) => {
    const { material } = object as Partial<Mesh>;
    const materials = material ? [material].flat() : [];
    for (const entry of materials) if (entry.transparent && entry.side === DoubleSide) entry.forceSinglePass = true;
  });
}

function createRenderer(
  canvas: HTMLCanvasElement,
  { pixelRatio, shadows }: Pick<RenderProfile, 'pixelRatio' | 'shadows'>,
  isSoftwareRendered: boolean,
): WebGLRenderer {
  const renderer = new WebGLRenderer({
    canvas,
    // Without a graphics card, antialiasing would take longer than drawing all the rest.
    antialias: !isSoftwareRendered,
    logarithmicDepthBuffer: true, // the scene reaches from aircraft wheels to the hills behind the city
    powerPreference: 'default',
  });
  // Asking for an extension, or for shader errors, blocks until the GPU process has executed all earlier commands. So
  // this extension is requested now, while there are none.
  renderer.extensions.has('WEBGL_multi_draw');
  // Reading shader errors blocks as well. Only the three.js developer tools need them, and our browser checks, which
  // set the same global variable.
  renderer.debug.checkShaderErrors = '__THREE_DEVTOOLS__' in globalThis;
  renderer.setPixelRatio(pixelRatio);
  renderer.outputColorSpace = SRGBColorSpace;
  installToneCurve();
  skipDarkLights();
  if (isSoftwareRendered) patchShadersToReadShadowMapOnce();
  renderer.toneMapping = CustomToneMapping;
  renderer.toneMappingExposure = EXPOSURE;
  renderer.shadowMap.enabled = shadows;
  renderer.shadowMap.type = PCFShadowMap;
  return renderer;
}

/**
 * Shader code that adds the light of all lit spotlights. It stops at the first dark one, because
 * `moveUnlitSpotlightsToEnd` sorts them. Code for shadows and textures of spotlights is left out, because this scene
 * has none.
 */
const LIT_SPOTS_LOOP = /* glsl */ `for ( int i = 0; i < NUM_SPOT_LIGHTS; i ++ ) {
		if ( spotLights[ i ].color == vec3( 0.0 ) ) break;
		getSpotLightInfo( spotLights[ i ], geometryPosition, directLight );
		RE_Direct( directLight, geometryPosition, geometryNormal, geometryViewDir, geometryClearcoatNormal, material, reflectedLight );
	}`;

/** Makes shaders skip lights that do not reach a pixel. At night, most lights are dark or illuminate only one gate. */
function skipDarkLights(): void {
  const spotlightLoop =
    /#pragma unroll_loop_start\s+for \( int i = 0; i < NUM_SPOT_LIGHTS;[\s\S]*?#pragma unroll_loop_end/;
  const addLight = '\t\tRE_Direct( directLight,';
  const addLightIfVisible = '\t\tif ( directLight.visible ) RE_Direct( directLight,';
  ShaderChunk.lights_fragment_begin = ShaderChunk.lights_fragment_begin
    .replace(spotlightLoop, LIT_SPOTS_LOOP)
    .replaceAll(addLight, addLightIfVisible);
}

/**
 * Makes shaders read the shadow map once for each pixel instead of five times. Without a graphics card, five reads take
 * a tenth of the frame's time, and a single one has soft edges, too.
 */
function patchShadersToReadShadowMapOnce(): void {
  const fiveReads = /vec2 texelSize = vec2\( 1\.0 \) \/ shadowMapSize;[\s\S]*?\) \* 0\.2;/;
  ShaderChunk.shadowmap_pars_fragment = ShaderChunk.shadowmap_pars_fragment.replace(
    fiveReads,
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

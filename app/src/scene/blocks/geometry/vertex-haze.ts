import type { WebGLProgramParametersWithUniforms } from 'three';

/**
 * Makes the alpha of vertex colours mean visibility through haze, and not opacity: 1 is clear, 0 fully in the fog's
 * colour.
 */
export function mixFogByVertexAlpha(shader: WebGLProgramParametersWithUniforms): void {
  shader.fragmentShader = shader.fragmentShader.replace(
    '#include <fog_fragment>',
    /* glsl */ `#include <fog_fragment>
    #if defined( USE_FOG ) && defined( USE_COLOR_ALPHA )
      gl_FragColor = vec4(mix(gl_FragColor.rgb, fogColor, 1.0 - vColor.a), 1.0);
    #endif`,
  );
}

import { Color, ShaderChunk } from 'three';
import { expect, test } from 'vitest';
import { applyToneMapping, installToneCurve } from './tone-mapping';

test('dark colours stay unchanged, and bright ones are compressed without changing their order', () => {
  const night = new Color().setRGB(0.012, 0.02, 0.008);
  expect(applyToneMapping(night.clone(), 0.92).toArray()).toEqual(
    night.toArray().map((part) => expect.closeTo(part * 0.92)),
  );

  const reds = [0.4, 0.9, 2, 8].map((level) => applyToneMapping(new Color().setRGB(level, level / 4, level / 8), 1));
  for (const [i, { r, g, b }] of reds.entries()) {
    expect(r).toBeLessThanOrEqual(1);
    expect(r).toBeGreaterThan(g);
    expect(g).toBeGreaterThan(b);
    if (i > 0) expect(r).toBeGreaterThan(reds[i - 1]!.r);
  }
});

test('shaders contain the tone curve', () => {
  installToneCurve();
  installToneCurve();
  const { tonemapping_pars_fragment: code } = ShaderChunk;
  expect(code.match(/vec3 CustomToneMapping/g)).toHaveLength(1);
  expect(code).not.toContain('vec3 CustomToneMapping( vec3 color ) { return color; }');
});

const MODEL_MARK = /\s*[（(]模型(?:推估|估算|銜接|模擬)[）)]$/;

/** Adds a prefix that marks the text of a phase as simulated. Replaces such a mark at the end of the text. */
export function simulationPhaseText(text: string | null | undefined, fallback = '模型動作'): string {
  const phase = (text?.trim() || fallback).replace(MODEL_MARK, '');
  return phase.includes('模擬') ? phase : `模擬 · ${phase}`;
}

// Not built yet: the operator of a ride. Nobody is named, and nothing is drawn.

export type TransitSystemIdentity = {
  /** TRTC, TRA, THSR, TYMC, KRTC, TMRT, NTMC, or empty. */
  code: string;
  name: string;
  shortName: string;
  /** Address of the operator's logo, or empty. */
  logo: string;
  /** One SVG path in a square of 24 units. */
  icon: readonly string[];
};

export const transitSystemIdentity = (_record: object): TransitSystemIdentity => ({
  code: '',
  name: '',
  shortName: '',
  logo: '',
  icon: [],
});

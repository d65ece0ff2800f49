export type TaichungFrame = {
  coordinate_frame?: string;
  bearing: number;
  origin: { lat: number; lon: number; elevation_m?: number; bearing?: number };
};

/** The coordinate system of the Taichung scene. +x points roughly south, +z roughly west. */
export const TAICHUNG_FRAME = {
  coordinate_frame: 'wgs84-enu-surface-v1',
  origin: { lat: 24.265, lon: 120.62083333333332, elevation_m: 202.692, bearing: 176.69 },
  bearing: 176.69,
} as const satisfies TaichungFrame;

const ORIGIN_MEMBERS = ['lat', 'lon', 'bearing', 'elevation_m'] as const;

/** Compares all values exactly, because records whose frames differ in the last digit were not made for each other. */
export const isSameFrame = (one: TaichungFrame, other: TaichungFrame): boolean =>
  one.coordinate_frame === other.coordinate_frame &&
  one.bearing === other.bearing &&
  ORIGIN_MEMBERS.every((member) => one.origin?.[member] === other.origin?.[member]);

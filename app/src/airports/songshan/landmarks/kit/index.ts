// What all landmark models are built with.
export * from './facades';
export * from './footprint-frame';
export * from './landmark-kit';
export * from './model';
export * from './name-board';
export * from './ornaments';
export type { Surface } from './palette';
export * from './rings';
export * from './shape-builder';

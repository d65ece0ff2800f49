// The vocabulary of the landmark models.
export * from './facades';
export * from './footprint-frame';
export * from './landmark-kit';
export * from './model';
export * from './name-board';
export * from './ornaments';
export type { Surface } from './palette';
export * from './rings';
export * from './shape-builder';

export * from './card.ts';
export * from './id.ts';
export * from './lib-file.ts';
export * from './map.ts';
export * from './set-file.ts';
export * from './set-tree.ts';

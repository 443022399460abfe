export type * from './computer.ts';
export type * from './gateway.ts';
export type * from './records.ts';
export type * from './services.ts';
export type * from './stores.ts';

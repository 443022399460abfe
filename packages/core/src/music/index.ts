export * from './automation.ts';
export * from './commands.ts';
export * from './errors.ts';
export * from './events.ts';
export * from './requests.ts';
export * from './rows.ts';
export * from './timeline.ts';

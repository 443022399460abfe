// The permission guard of everything that acts for the user: its settings by conversation, its cards and its log.
export * from './approvals/index.ts';
export * from './config/index.ts';
export * from './log/index.ts';

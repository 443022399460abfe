export { phoneAdblock, startAdblock, useAdblockWork } from './pipeline.ts';

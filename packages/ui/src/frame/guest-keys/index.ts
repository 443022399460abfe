export { handsBackKey } from './share.ts';

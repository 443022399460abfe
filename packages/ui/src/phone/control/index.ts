export { type PhoneNative, phoneControlPanel } from './retry.ts';

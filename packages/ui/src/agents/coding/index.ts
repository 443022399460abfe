export { hasTerminal, openTerminal } from './terminal/open.ts';

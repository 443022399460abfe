export { BotComputers } from './Computers.tsx';
export { BotHostSettings } from './Host.tsx';
export { BotRules } from './Rules.tsx';

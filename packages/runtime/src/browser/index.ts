export { hasDisplay } from './display.ts';
export { debugPort, type Switches, setSwitches } from './flags.ts';
export { type Helper, loadHelper } from './helper.ts';
export { type Exit, type Instance, launch } from './instance.ts';
export { evaluate, type Fields, type Protocol, type ProtocolEvent } from './protocol.ts';

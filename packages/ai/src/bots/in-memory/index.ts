export { createMemoryClock, type MemoryClock } from './clock.ts';
export { createMemoryDisk, type MemoryDisk, type OpenDisk } from './disk.ts';
export { createMemoryPorts, type MemoryPorts } from './ports.ts';
export { createMemoryScreens } from './screens.ts';
export { createMemoryDefinitions, createMemoryStore, createMemoryVault } from './stores.ts';

export { ENDLESS, NetworkProcess, patienceFor } from './process.ts';
export { type Backend, isSlow, keptNetwork, type Network, openNetwork, type Port } from './runtime.ts';
export { serveNetworks, type Watch } from './serve.ts';

export { createGateway } from './gateway.ts';
export { ownerNamedTarget } from './named-target.ts';

export { createGateway, type GatewayOptions } from './gateway.ts';
export { ownerNamedTarget } from './named-target.ts';

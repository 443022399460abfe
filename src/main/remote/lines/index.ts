export { addresses, linkTo, pairLink, type Reachable } from './addresses.ts';
export { findCli, isTailscalePage, openTailscaleApp, TS_ADMIN_DNS, TS_DOWNLOAD, tsInfo, tsServe } from './tailscale.ts';
export { createTunnel } from './tunnel.ts';

import { createDeviceHub } from '@lumivane/ai/bots/devices';

/** The connected phones that let this computer operate them. */
export const devices = createDeviceHub();

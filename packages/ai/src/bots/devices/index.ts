export { createDeviceHub, type DeviceCommand, type DeviceHub, type OfferedDevice } from './device-hub.ts';

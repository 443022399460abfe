export { type CodeKeeper, createPairingCode, type PairingCode } from './code.ts';
export { createDevices, type Devices, freeName, permOfDevice, rightsOfDevice } from './devices.ts';
export {
  type Device,
  type DeviceKind,
  isHostName,
  openSettings,
  type RemoteConfig,
  type SettingsFile,
} from './file.ts';

export { OutputDevicePicker } from './OutputDevicePicker.tsx';
export { OutputNotices } from './OutputNotices.tsx';

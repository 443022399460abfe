export { OutputDevicePicker } from './OutputDevicePicker.tsx';

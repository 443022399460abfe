export { MixerPopoverHost } from './MixerPopoverHost.tsx';

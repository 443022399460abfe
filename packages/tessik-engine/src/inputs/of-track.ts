import type { AudioDevice, TrackRow } from '@lumivane/core/music';

/** Which device a track listens to, and which of its channels. Undefined where there is no device at all. */
export function inputOfTrack(
  { record }: Pick<TrackRow, 'record'>,
  inputs: readonly AudioDevice[],
): { device: AudioDevice; channels: number[] } | undefined {
  const device =
    inputs.find(({ id }) => id === record?.inputDevice) ?? inputs.find((input) => input.default) ?? inputs[0];
  if (!device) return undefined;
  const chosen = (record?.inputChannels ?? []).filter((channel) => channel < device.channels).slice(0, 2);
  if (chosen.length > 0) return { device, channels: chosen };
  return { device, channels: device.channels > 1 ? [0, 1] : [0] };
}

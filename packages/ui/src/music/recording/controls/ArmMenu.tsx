/*
 * Shows the popup menu of a track's arm button. Its opener puts a track and a page position into
 * `useArmMenu`; the component then fetches the audio devices and builds the items. Choosing an
 * input commits a `setTrackRecord` edit, and the checked marks come from the track's row in the
 * mirror.
 */
import { tx } from '@lumivane/core/i18n';
import type { AudioDevice, TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useState } from 'react';
import { create } from 'zustand';
import { type MenuItem, PopupMenu } from '../../../kit/controls/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { setTrackArmed } from '../arming.ts';

export const useArmMenu = create<{ menu: { trackId: string; x: number; y: number } | null }>()(() => ({ menu: null }));

const MOST_CHANNELS = 16;

/** Each pair of channels, and each by itself. */
function channelChoices(channels: number): number[][] {
  // Three channels give [0, 1], [0], [1], [2]: channel 2 has no partner, so it appears only by
  // itself. Channels past the sixteenth are not offered.
  const all = Array.from({ length: Math.min(channels, MOST_CHANNELS) }, (_, channel) => channel);
  const pairs = all.filter((channel) => channel % 2 === 0 && channel + 1 < all.length);
  return [...pairs.map((channel) => [channel, channel + 1]), ...all.map((channel) => [channel])];
}

function inputItems({ id: trackId, record }: TrackRow, inputs: readonly AudioDevice[]): MenuItem[] {
  const set = (changes: { inputDevice?: string | null; inputChannels?: number[] | null }) =>
    void commitEdit([{ cmd: 'setTrackRecord', trackId, ...changes }], tx('录音输入'));
  // A track without a device, or with one that is not listed now, offers the channels of the
  // default input.
  const device = inputs.find(({ id }) => id === record?.inputDevice) ?? inputs.find((input) => input.default);
  // A track without chosen channels shows the first pair as checked.
  const chosen = record?.inputChannels?.join() ?? '0,1';
  return [
    { heading: tx('录音输入') },
    {
      id: 'default',
      label: tx('系统默认'),
      radio: true,
      checked: !record?.inputDevice,
      run: () => set({ inputDevice: null, inputChannels: null }),
    },
    ...inputs.map(({ id, name }) => ({
      id: `input-${id}`,
      label: name,
      radio: true,
      checked: record?.inputDevice === id,
      // Channel numbers belong to the device they were chosen on, so a new device starts without
      // any.
      run: () => set({ inputDevice: id, inputChannels: null }),
    })),
    ...(device && device.channels > 1
      ? [
          { heading: tx('声道') },
          ...channelChoices(device.channels).map((channels) => ({
            id: `channels-${channels.join()}`,
            label: channels.map((channel) => channel + 1).join(' + '),
            radio: true,
            checked: channels.join() === chosen,
            // Stored from 0, shown from 1: [0, 1] is labelled `1 + 2`.
            run: () => set({ inputChannels: channels }),
          })),
        ]
      : []),
  ];
}

/** From a track's arm button: what is recorded, and on this track alone. */
export function ArmMenu({ project }: { project: ProjectClient }) {
  const menu = useArmMenu((store) => store.menu);
  const [inputs, setInputs] = useState<readonly AudioDevice[] | null>(null);
  const open = menu !== null;
  useEffect(() => {
    if (!open) return;
    // Dropping the old list keeps the menu hidden until the devices are read afresh. A failed call
    // gives an empty list, so the menu still opens with the system default.
    setInputs(null);
    project.call('audio.devices', {}).then(
      (devices) => setInputs(devices.inputs),
      () => setInputs([]),
    );
  }, [project, open]);
  const track = menu && project.mirror.getRow('tracks', menu.trackId);
  if (!menu || !track || !inputs) return null;
  const items: MenuItem[] = [
    { id: 'only', label: tx('只预备这条轨'), run: () => void setTrackArmed(track.id, true, { exclusive: true }) },
    ...(track.kind === 'audio' ? inputItems(track, inputs) : []),
  ];
  return (
    <PopupMenu
      x={menu.x}
      y={menu.y}
      label={track.name}
      items={items}
      onClose={() => useArmMenu.setState({ menu: null })}
    />
  );
}

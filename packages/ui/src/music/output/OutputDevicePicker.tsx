/*
 * Draws the list of audio outputs and switches to the one picked. The list is read on mount, for a
 * new project or connection, and again on each press, so that it is fresh when it opens.
 */
import { tx } from '@lumivane/core/i18n';
import type { AudioDevice } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useState } from 'react';
import { outputDevice, useMusicSession } from '../session/index.ts';
import { switchOutputDevice } from './switch-device.ts';

const SYSTEM = '';

/** Chooses where the song is heard. */
export function OutputDevicePicker({ project }: { project: ProjectClient }) {
  const conn = useMusicSession((session) => session.conn);
  const [outputs, setOutputs] = useState<AudioDevice[]>([]);
  const [chosen, setChosen] = useState(outputDevice.get());
  const [busy, setBusy] = useState(false);
  // A failed read keeps the outputs that were listed before.
  const refresh = () =>
    project.listDevices().then(
      (devices) => setOutputs(devices.outputs),
      () => {},
    );
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new engine may know other devices
  useEffect(() => void refresh(), [project, conn]);
  // A chosen device that isn't listed gets an option of its own, named by its id; otherwise the
  // select would have no option for its value.
  const gone = chosen !== null && !outputs.some(({ id }) => id === chosen);
  const label = tx('输出设备');
  return (
    <select
      className="mu-mx-out device"
      aria-label={label}
      title={label}
      disabled={busy}
      value={chosen ?? SYSTEM}
      onPointerDown={() => void refresh()}
      onChange={async ({ target: { value } }) => {
        const next = value === SYSTEM ? null : value;
        setChosen(next);
        setBusy(true);
        await switchOutputDevice(next);
        // Reads the choice back, because a failed switch resets it to the system's output.
        setChosen(outputDevice.get());
        setBusy(false);
      }}
    >
      <option value={SYSTEM}>{tx('系统默认输出')}</option>
      {outputs.map(({ id, name }) => (
        <option key={id} value={id}>
          {name}
        </option>
      ))}
      {gone && <option value={chosen}>{chosen}</option>}
    </select>
  );
}

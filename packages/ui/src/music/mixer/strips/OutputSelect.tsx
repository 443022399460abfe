/*
 * Draws the picker that routes one strip into a bus or the main output, and writes each choice as
 * a single setStrip edit. The shown value is taken from the strip row and not from local state.
 * The master strip gets a plain label, as it has nowhere else to go.
 */
import { tx } from '@lumivane/core/i18n';
import { MASTER, type StripRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { commitEdit } from '../../edits/index.ts';
import { closesLoop, type StripInfo } from '../model/index.ts';

interface OutputSelectProps {
  project: ProjectClient;
  strip: StripRow;
  buses: readonly StripInfo[];
  editable: boolean;
}

/** Where the strip's sound goes. */
export function OutputSelect({ project, strip, buses, editable }: OutputSelectProps) {
  const { id, output } = strip;
  if (id === MASTER) return <span className="mu-mx-out">{tx('输出')}</span>;
  const stripOf = (bus: string) => project.mirror.getRow('strips', bus);
  // An output that is no object, or is absent, counts as the main one. The bus found here stays
  // selectable below even if closesLoop objects to it.
  const current = typeof output === 'object' ? output.bus : MASTER;
  return (
    <select
      className="mu-mx-out"
      aria-label={tx('输出到')}
      title={tx('输出到')}
      value={current}
      disabled={!editable}
      onChange={({ target: { value } }) => {
        // The option carries MASTER, but the command takes the word 'master' or an object naming
        // the bus.
        const next = value === MASTER ? ('master' as const) : { bus: value };
        void commitEdit([{ cmd: 'setStrip', stripId: id, output: next }], tx('输出到'));
      }}
    >
      <option value={MASTER}>{tx('主输出')}</option>
      {buses
        .filter((bus) => bus.id !== id)
        .map(({ id: bus, name }) => (
          <option key={bus} value={bus} disabled={bus !== current && closesLoop(stripOf, id, bus)}>
            {name}
          </option>
        ))}
    </select>
  );
}

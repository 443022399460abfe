/*
 * Lets the user choose the strip that keys an insert, and the point where its sound is taken. Both
 * fields pass a complete sidechain to set, which commits it as an updateInsert command, and the
 * values shown come in through the sidechain prop. The field for the tap is there only while a
 * source is set.
 */
import { tx } from '@lumivane/core/i18n';
import type { Insert } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { DialogSelectField } from '../../dialogs/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { canEditProject } from '../../session/index.ts';
import { useStripList } from '../model/index.ts';

type Sidechain = NonNullable<Insert['sidechain']>;

interface SidechainFieldsProps {
  project: ProjectClient;
  strip: string;
  insert: string;
  sidechain: Sidechain | null;
}

/** Which other strip drives a dynamics effect. */
export function SidechainFields({ project, strip, insert, sidechain }: SidechainFieldsProps) {
  const strips = useStripList(project);
  // The strip itself, the master and strips of style bfolder cannot be chosen as a source.
  const sources = strips.filter(({ id, style }) => id !== strip && style !== 'master' && style !== 'bfolder');
  // When the stored source is not on offer, it is added to the options under its bare id, so that
  // the select still has an entry for its current value.
  const known = sources.some(({ id }) => id === sidechain?.strip);
  // Null clears the sidechain. A new source keeps the tap chosen before, or begins with input.
  const set = (next: Sidechain | null) =>
    void commitEdit([{ cmd: 'updateInsert', stripId: strip, insertId: insert, sidechain: next }], tx('侧链'));
  const disabled = !canEditProject();
  const taps: [Sidechain['tap'], string][] = [
    ['input', tx('效果前')],
    ['pre', tx('推子前')],
    ['post', tx('推子后')],
  ];
  return (
    <>
      <DialogSelectField
        f="sidechain"
        label={tx('侧链输入')}
        value={sidechain?.strip ?? ''}
        options={[
          ['', tx('无')],
          ...sources.map(({ id, name }) => [id, name] as const),
          ...(sidechain && !known ? [[sidechain.strip, sidechain.strip] as const] : []),
        ]}
        disabled={disabled}
        onChange={(source) => set(source ? { strip: source, tap: sidechain?.tap ?? 'input' } : null)}
      />
      {sidechain && (
        <DialogSelectField
          f="tap"
          label={tx('取样点')}
          value={sidechain.tap}
          options={taps}
          disabled={disabled}
          onChange={(tap) => set({ ...sidechain, tap })}
        />
      )}
    </>
  );
}

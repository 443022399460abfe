/*
 * Asks for a kind and a name and adds a bus to the project as a single edit. The button and the
 * Enter key share one create function, and the dialog closes only when the edit reports success,
 * so a refused edit leaves the typed values in place.
 */
import { tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { DialogSelectField, MusicDialog } from '../../dialogs/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { closeMixDialog } from '../../state/index.ts';

const KINDS = [
  ['send', () => tx('发送总线')],
  ['reverb', () => tx('混响总线')],
  ['group', () => tx('编组总线')],
] as const;

type BusKind = (typeof KINDS)[number][0];

export function NewBusDialog() {
  const [kind, setKind] = useState<BusKind>('send');
  const [name, setName] = useState('');
  const options = KINDS.map(([value, label]) => [value, label()] as const);
  const create = async () => {
    // The kind comes from KINDS by its type, so the lookup finds an entry. Its label doubles as
    // the name when the field is blank or only spaces.
    const standard = KINDS.find(([value]) => value === kind)![1]();
    if (await commitEdit([{ cmd: 'addBus', kind, name: name.trim() || standard }], tx('新建总线'))) closeMixDialog();
  };
  return (
    <MusicDialog
      name="bus"
      title={tx('新建总线')}
      onClose={closeMixDialog}
      foot={
        <button type="button" className="btn p" data-act="add-bus" onClick={() => void create()}>
          {tx('新建')}
        </button>
      }
    >
      <DialogSelectField f="kind" label={tx('种类')} value={kind} options={options} onChange={setKind} />
      <label className="mu-dl-field" data-f="name">
        <span>{tx('名字')}</span>
        <input
          className="mu-mx-text"
          aria-label={tx('名字')}
          value={name}
          maxLength={80}
          onChange={(event) => setName(event.target.value)}
          onKeyDown={(event) => event.key === 'Enter' && !event.nativeEvent.isComposing && void create()}
        />
      </label>
    </MusicDialog>
  );
}

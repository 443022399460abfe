/*
 * Edits one relation in a dialog, working on a local choice until the form is submitted. The kind
 * is either one of the built-in RELATION_KINDS, a relation card, or a new name, for which `v` is
 * null. Every field changes the choice, from which the sentence at the top, the pressed button and
 * the visible fields are derived on each render. Saving and removing both go through `commit`,
 * which runs them as one labelled vault edit and closes the dialog only if that succeeds.
 */
import { cardKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { EditOverlay } from '@lumivane/core/library';
import { RELATION_KINDS } from '@lumivane/core/relations';
import { ArrowLeftRight } from 'lucide-react';
import { type CSSProperties, type FormEvent, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { FormActions, IconButton, isComposing, Modal, Picker } from '../../kit/controls/index.ts';
import { type RelationChoice, type RelationDraft, removeRelation, saveRelation } from './edit-relation.ts';
import { cardName, relationColor, relationName, relationSentence } from './names.ts';

/** Names a new relation between two cards, or changes one. Saving is one step to undo. */
export function RelationEditor({ draft, onClose }: { draft: RelationDraft; onClose: () => void }) {
  const vault = useAppStore((app) => app.vault!);
  const { link } = draft;
  // The draft only gives the starting values. `title` and `rel` are absent until the user changes
  // them, so an untouched field can be told from one that was emptied.
  const [choice, setChoice] = useState<RelationChoice>({ swapped: false, v: link?.v ?? null, stage: link?.st ?? '' });
  const [failure, setFailure] = useState('');
  const [busy, setBusy] = useState(false);
  // Spreads the choice of the current render, so fields that change together must go in one call;
  // a second call in the same handler would undo the first.
  const change = (fields: Partial<RelationChoice>) => setChoice({ ...choice, ...fields });

  const { v, swapped } = choice;
  // Turns the ends around for the sentence only. The draft itself stays as it is, and saveRelation
  // gets `swapped` along with it.
  const [from, to] = swapped ? [draft.to, draft.from] : [draft.from, draft.to];
  // Undefined for a new name and for a built-in kind; found when the kind is a relation card.
  const card = vault.known.card(v ?? '');
  // A typed title wins even when it is empty, so clearing the field doesn't bring the card's name
  // back.
  const title = choice.title ?? card?.title ?? '';
  // A new name and a relation card can be renamed and classed under a built-in kind; a built-in
  // kind itself can't.
  const isNamed = v === null || card !== undefined;
  const set = vault.known.card(draft.from)?.set;
  // Offers the relation cards of the starting card's set, plus the kind in use, which may come
  // from another set and would otherwise have no button.
  const own = vault.known.allCards().filter((each) => each.relation && (each.set === set || cardKey(each) === link?.v));
  // Named kinds are put together here, so that the sentence follows the typing: with no name yet
  // it reads "A → … → B". Built-in kinds have their own wording.
  const sentence =
    v === null || card
      ? [cardName(vault.known.card(from)), title || '…', cardName(vault.known.card(to))].join(' → ')
      : relationSentence(vault.known, from, { to, v });

  // `busy` disables both saving and removing while the edit runs. It is reset only after a
  // failure, when the dialog stays open with the message and the choice intact for another try.
  const commit = async (label: string, mutate: (overlay: EditOverlay) => void) => {
    setBusy(true);
    try {
      await vault.edit(label, mutate);
      onClose();
    } catch (error) {
      setFailure(cleanErrorText(error));
      setBusy(false);
    }
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // An untouched title stays undefined through the trimming, so it still counts as not edited.
    const trimmed = { ...choice, title: choice.title?.trim() };
    void commit(link ? tx('修改关系') : tx('新建关系'), (overlay) => saveRelation(overlay, draft, trimmed));
  };
  // Pressing the selected kind again clears it. Title and class are dropped in the same step, so
  // that what was typed for one kind isn't carried over to the next.
  const kindButton = (value: string) => (
    <button
      key={value}
      type="button"
      aria-pressed={v === value}
      style={{ '--own': relationColor(vault.known, value) } as CSSProperties}
      onClick={() => change({ v: v === value ? null : value, title: undefined, rel: undefined })}
    >
      {relationName(vault.known, value)}
    </button>
  );

  // Typing a name keeps `v` if it is a relation card, which is thereby renamed, but drops a
  // built-in kind in favour of a new name. Enter that confirms input method text is held back, as
  // it would submit the form halfway through a word. Saving needs a name that isn't blank, unless
  // an existing kind is chosen and its title is untouched.
  return (
    <Modal title={link ? tx('修改关系') : tx('新建关系')} width={440} onClose={onClose}>
      <form
        className="relation-editor"
        onSubmit={submit}
        onKeyDown={(event) => event.key === 'Enter' && isComposing(event) && event.preventDefault()}
      >
        <div className="relation-sentence">
          <p aria-live="polite">{sentence}</p>
          <IconButton label={tx('调换方向')} onClick={() => change({ swapped: !swapped })}>
            <ArrowLeftRight size={15} aria-hidden />
          </IconButton>
        </div>
        <label>
          <span className="field-label">
            {card ? tx('名字（用到它的关系会一起改）') : tx('起个名字，或者从下面选一种')}
          </span>
          <input
            className="text-input"
            // biome-ignore lint/a11y/noAutofocus: naming is what the dialog is opened for
            autoFocus={isNamed}
            autoComplete="off"
            placeholder={tx('比如：导致、反驳、师从')}
            value={title}
            onChange={({ currentTarget }) => change({ v: card ? v : null, title: currentTarget.value })}
          />
        </label>
        <div className="relation-kinds">{[...own.map(cardKey), ...RELATION_KINDS.keys()].map(kindButton)}</div>
        <div className="relation-fields">
          <label>
            <span className="field-label">{tx('阶段')}</span>
            <input
              className="text-input"
              autoComplete="off"
              placeholder={tx('可以不填')}
              value={choice.stage}
              onChange={({ currentTarget }) => change({ stage: currentTarget.value })}
            />
          </label>
          {isNamed && (
            <div>
              <span className="field-label">{tx('算作')}</span>
              <Picker
                title={tx('算作')}
                value={choice.rel ?? card?.rel ?? ''}
                options={[
                  { value: '', label: tx('自成一种') },
                  ...[...RELATION_KINDS].map(([value, { label }]) => ({ value, label: label() })),
                ]}
                onChange={(rel) => change({ rel })}
              />
            </div>
          )}
        </div>
        {failure && (
          <p className="relation-failure" role="alert">
            {failure}
          </p>
        )}
        <FormActions
          ok={tx('保存')}
          disabled={busy || ((v === null || choice.title !== undefined) && title.trim() === '')}
          onCancel={onClose}
        >
          {link && (
            <button
              type="button"
              className="btn s relation-remove"
              disabled={busy}
              onClick={() => void commit(tx('删除关系'), (overlay) => removeRelation(overlay, draft))}
            >
              {tx('删除关系')}
            </button>
          )}
        </FormActions>
      </form>
    </Modal>
  );
}

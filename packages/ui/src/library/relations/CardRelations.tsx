/*
 * Lists the relations that involve one card and opens an editor for the one clicked. The rows are
 * derived from the links of all cards in the vault, so nothing about them is stored here except
 * the draft being edited. When a family kind is among them, gender and birth year can be filled in
 * below, and the kinship terms computed from the vault are listed with them. Attribute edits go
 * through changeCard, while relation edits are left to RelationEditor.
 */
import { type Card, cardKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { inverseKind, kinshipTitles } from '@lumivane/core/relations';
import { Spline, UserRound } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { Picker } from '../../kit/controls/index.ts';
import { changeCard } from '../cards/index.ts';
import type { RelationDraft } from './edit-relation.ts';
import { cardName, relationName, relationSentence } from './names.ts';
import { RelationEditor } from './RelationEditor.tsx';

/**
 * Sets one attribute, or removes it when `value` is undefined. With { gender: 'm', born: 1950 },
 * setting born to undefined leaves { gender: 'm' }, not a born key without a value.
 */
const setAttribute = (key: string, name: 'gender' | 'born', value: string | number | undefined) =>
  void changeCard(key, tx('修改人物属性'), (card) => {
    const { [name]: before, ...others } = card.attrs ?? {};
    // An equal value hands back the very same card object, so nothing about it differs.
    return before === value ? card : { ...card, attrs: { ...others, ...(value !== undefined && { [name]: value }) } };
  });

/** Gender and year of birth, and the kinship terms that follow from them. */
function Person({ card }: { card: Card }) {
  const vault = useAppStore((app) => app.vault!);
  const key = cardKey(card);
  const { gender, born } = card.attrs ?? {};
  // The empty string stands for a missing gender; it becomes undefined on change, so the attribute
  // is removed and not stored as ''.
  const genders = [
    { value: '', label: tx('性别未填') },
    { value: 'm', label: tx('男') },
    { value: 'f', label: tx('女') },
  ];
  // The year input is uncontrolled and saves on blur, if its text differs from the initial one.
  // Its key contains `born`, so a year changed elsewhere mounts a fresh input; without that, the
  // old defaultValue would stay on show. Empty text is handled before Number, which would turn it
  // into year 0.
  return (
    <>
      <div className="relation-person">
        <Picker
          title={tx('性别')}
          value={gender ? (gender === 'm' ? 'm' : 'f') : ''}
          options={genders}
          onChange={(value) => setAttribute(key, 'gender', value || undefined)}
        />
        <input
          key={String(born)}
          className="text-input"
          type="number"
          aria-label={tx('出生年')}
          placeholder={tx('出生年')}
          defaultValue={born === undefined ? '' : String(born)}
          onBlur={({ currentTarget: { value, defaultValue } }) =>
            value !== defaultValue && setAttribute(key, 'born', value === '' ? undefined : Number(value))
          }
        />
      </div>
      {kinshipTitles(vault.known, key).map(({ title, who, steps, path }) => (
        <button
          key={`${who} ${title}`}
          type="button"
          className="place-row"
          title={tx('沿父子走 {steps} 步：{path}', { steps, path })}
          onClick={() => useAppStore.getState().focusCard(who)}
        >
          <UserRound size={14} aria-hidden />
          <span>{cardName(vault.known.card(who))}</span>
          <small lang="zh">{title}</small>
        </button>
      ))}
    </>
  );
}

/** A card's relations, each of which opens its editor. Nothing for a card without any. */
export function CardRelations({ card }: { card: Card }) {
  const vault = useAppStore((app) => app.vault!);
  const rev = useAppStore((app) => app.rev);
  const [draft, setDraft] = useState<RelationDraft | null>(null);
  // A link is held by its owner alone, so relations that arrive at this card are found only by
  // going through all cards. A card also counts as involved when it is the kind of a link
  // (`link.v`) between two others.
  const key = cardKey(card);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the cards change behind the revision
  const relations = useMemo(
    () =>
      vault.known
        .allCards()
        .filter(({ links }) => links)
        .flatMap((owner) => owner.links!.map((link) => ({ from: cardKey(owner), to: link.to, link })))
        .filter(({ from, to, link }) => from === key || to === key || link.v === key),
    [vault, rev, key],
  );
  // This return has to stay below the hooks, which must run in the same order on every render.
  if (relations.length === 0) return null;
  const hasFamily = relations.some(({ link }) => link.v === 'F' || link.v === 'C');
  return (
    <section className="card-places" aria-label={tx('关系')}>
      {relations.map((relation, index) => {
        const { from, to, link } = relation;
        // One name remains when the card is an end of the relation. Both remain, joined by an
        // arrow, when the card is its kind.
        const others = [from, to].filter((end) => end !== key).map((end) => cardName(vault.known.card(end)));
        // The kind is read from this card's side: as given when the link starts here, inverted
        // when it arrives here. It is left out when the card is the kind itself, as its own name
        // would say nothing new.
        const kind = link.v === key ? '' : relationName(vault.known, from === key ? link.v : inverseKind(link.v));
        return (
          <button
            key={index}
            type="button"
            className="place-row"
            title={relationSentence(vault.known, from, link)}
            onClick={() => setDraft(relation)}
          >
            <Spline size={14} aria-hidden />
            <span>{others.join(' → ')}</span>
            <small>{[kind, link.st].filter(Boolean).join(' · ')}</small>
          </button>
        );
      })}
      {hasFamily && <Person card={card} />}
      {draft && <RelationEditor draft={draft} onClose={() => setDraft(null)} />}
    </section>
  );
}

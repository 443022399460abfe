/*
 * Fits the general composer box out for the assistant. The draft and the extras (skill, cards,
 * passages) live in stores under the session's key, so the chips, the suggestions and sending work
 * on the same state with nothing but that key passed between them. Typed text decides which
 * suggestions show, and a picked one changes the draft or the extras. Chips also offers the cards
 * selected elsewhere in the app, which are not sent until they are clicked.
 */
import { cardsLabel } from '@lumivane/ai/reading-tools';
import { cardKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { findNode } from '@lumivane/core/library';
import { Plus, Sparkles, StickyNote, TextQuote, X } from 'lucide-react';
import { useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { type AppState, type Icon, openSettings, useAppStore } from '../../../frame/app/index.ts';
import { splitKey, useSession } from '../../chat/index.ts';
import type { SlashItem } from '../../chat-places/index.ts';
import {
  ComposerBox,
  completeMention,
  EffortPicker,
  goOnHint,
  ModelPicker,
  mentionOf,
  PermPicker,
  setDraftText,
  useDraft,
  useSlashItems,
} from '../../composer/index.ts';
import { useAiStatus } from '../../models/index.ts';
import { useAnswer } from '../../thread/index.ts';
import { addExtras, setExtras, useExtras } from './extras.ts';
import { fileReferences, referenceCandidates, suggestReferences } from './references.ts';
import { selectionLabel, sendFromChatComposer } from './send.ts';
import { installedSkill, readingSkills } from './skills.ts';

/**
 * Several selected nodes go before the single card. Nodes that are gone or carry no card drop out,
 * and if none is left the result is empty, without falling back to the single card.
 */
function selectedCards({ vault, map: key, multi, card }: AppState): string[] {
  const map = vault?.map(key ?? '');
  if (map && multi.length > 0) return multi.flatMap((node) => findNode(map, node)?.node.card ?? []);
  return card === null ? [] : [card];
}

function Chip({
  icon: ChipIcon,
  label,
  title,
  onRemove,
}: {
  icon: Icon;
  label: string;
  title?: string;
  onRemove: () => void;
}) {
  return (
    <li className="assistant-chip" title={title ?? label}>
      <ChipIcon size={13} aria-hidden />
      <span>{label}</span>
      <button type="button" aria-label={tx('去掉 {name}', { name: label })} onClick={onRemove}>
        <X size={12} aria-hidden />
      </button>
    </li>
  );
}

/** The skill, cards and passages that go out with the message, and the selected cards, one click from doing so. */
function Chips({ sessionKey }: { sessionKey: string }) {
  const { skill, selections, cards: keys } = useExtras(sessionKey);
  // Keys whose card isn't known are passed over here but stay in the extras, so the chip may count
  // fewer cards than are held.
  const cardsOf = (app: AppState, wanted: string[]) => wanted.flatMap((key) => app.vault?.known.card(key) ?? []);
  // The selector builds a new array each time. Without the shallow comparison every run would look
  // like a change and render again.
  const cards = useAppStore(useShallow((app) => cardsOf(app, keys)));
  // Cards already held are left out, so a click makes the offer disappear.
  const offered = useAppStore(
    useShallow((app) =>
      cardsOf(
        app,
        selectedCards(app).filter((key) => !keys.includes(key)),
      ),
    ),
  );
  if (!skill && selections.length + cards.length + offered.length === 0) return null;
  // Pressing the mouse on a chip would otherwise take the focus away from the text field.
  return (
    <ul className="assistant-chips" onMouseDown={(event) => event.preventDefault()}>
      {skill && (
        <Chip
          icon={Sparkles}
          label={skill.name}
          title={skill.prompt}
          onRemove={() => setExtras(sessionKey, { skill: undefined })}
        />
      )}
      {cards.length > 0 && (
        <Chip icon={StickyNote} label={cardsLabel(cards)} onRemove={() => setExtras(sessionKey, { cards: [] })} />
      )}
      {selections.map((selection) => (
        <Chip
          key={selection.text}
          icon={TextQuote}
          label={selectionLabel(selection)}
          title={selection.text}
          onRemove={() => setExtras(sessionKey, { selections: selections.filter((other) => other !== selection) })}
        />
      ))}
      {offered.length > 0 && (
        <li>
          <button
            type="button"
            className="assistant-chip offered"
            title={tx('附上选中的卡片')}
            onClick={() => addExtras(sessionKey, { cards: offered.map(cardKey) })}
          >
            <Plus size={13} aria-hidden />
            <span>{cardsLabel(offered)}</span>
          </button>
        </li>
      )}
    </ul>
  );
}

/** Skills after a slash; the collection's sources, maps and cards and the workspace's files after an at sign. */
function useSuggestions(key: string): SlashItem[] {
  // Any text without a leading slash gives the same empty value, so there is nothing to look up
  // while ordinary text is typed.
  const slashText = useDraft(key, ({ text }) => (text.startsWith('/') ? text : ''));
  const word = useDraft(key, mentionOf);
  const skills = readingSkills();
  // `run` has nothing to do because `pick` handles the choice.
  const commands = skills.map(({ name, desc }) => ({ name, desc: () => desc, run: () => {} }));
  const slashItems = useSlashItems(slashText, undefined, key, commands);
  // An empty word still counts as a mention, as right after the at sign; only undefined means
  // there is none.
  const mentioning = word !== undefined;
  const { collection } = splitKey(key);
  // Gathered when a mention begins or the collection changes, not for each letter. The vault is
  // read without subscribing, so changes to it during a mention don't show until the next one.
  const candidates = useMemo(() => {
    const { vault } = useAppStore.getState();
    return mentioning && vault ? referenceCandidates(vault, collection) : [];
  }, [mentioning, collection]);
  const listFiles = () => fileReferences(useAppStore.getState().vault, collection);
  // Until the files have been listed, the other candidates are suggested without them.
  const files = useAnswer(mentioning ? key : '', listFiles)?.value ?? [];
  return mentioning
    ? suggestReferences(word, [...candidates, ...files])
    : slashItems.map((item) => ({ ...item, kind: 'skill' }));
}

/**
 * A reference only completes the mention within the draft. A skill clears the draft, which held
 * just the slash and its name, and takes the place of a skill held before. Reading skills win over
 * an installed one of the same name.
 */
function pick(key: string, { kind, name }: SlashItem): void {
  if (kind === 'reference') {
    completeMention(key, name);
    return;
  }
  setDraftText(key, '');
  setExtras(key, { skill: readingSkills().find((skill) => skill.name === name) ?? installedSkill(name) });
}

export function AssistantComposer({ sessionKey }: { sessionKey: string }) {
  const running = useSession(sessionKey, (session) => session.running);
  const { skill } = useExtras(sessionKey);
  // False while the status is unknown, so sending is held up only once the list is known to be
  // empty. Settings open then, and the draft and extras stay untouched.
  const noModel = useAiStatus()?.available.length === 0;
  const idle = skill ? tx('补充要求，可以不写') : tx('提问，/ 选技能，@ 引用');
  return (
    <ComposerBox
      sessionKey={sessionKey}
      placeholder={running ? goOnHint() : idle}
      suggestions={useSuggestions(sessionKey)}
      onPick={(item) => pick(sessionKey, item)}
      onSend={(mode) => (noModel ? openSettings('ai') : sendFromChatComposer(sessionKey, mode))}
      chips={<Chips sessionKey={sessionKey} />}
      onChipsBack={addExtras}
      onDropSkill={skill && (() => setExtras(sessionKey, { skill: undefined }))}
      start={<PermPicker sessionKey={sessionKey} />}
      end={
        <>
          <ModelPicker sessionKey={sessionKey} />
          <EffortPicker sessionKey={sessionKey} />
        </>
      }
    />
  );
}

/*
 * Sends the composer's draft and extras as one chat message. Both are taken out of their stores at
 * once, then `deliver` loads cards, pictures and mentioned references and hands the result to the
 * chat. The typed text or the skill's prompt becomes the message itself, while cards, passages and
 * references go along as context. If sending fails, draft and extras are put back.
 */
import { cardLabel, clipAtBoundary } from '@lumivane/ai/reading-tools';
import { mt, tx } from '@lumivane/core/i18n';
import { baseName, setOf, sourceKindOf } from '@lumivane/core/library';
import { useAppStore } from '../../../frame/app/index.ts';
import type { SourceSelection } from '../../../library/reading/index.ts';
import { splitKey, steerOrQueue, useChatStore } from '../../chat/index.ts';
import {
  type Draft,
  draftOf,
  isBlank,
  returnDraft,
  type SendMode,
  sendInOrder,
  storePictures,
  takeDraft,
} from '../../composer/index.ts';
import { noteKnownCard } from '../../library-tools/index.ts';
import { loadCardAttachment } from './card-pictures.ts';
import { addExtras, type Extras, extrasOf, takeExtras } from './extras.ts';
import { fileReferences, referenceCandidates, referencesIn, referencesText } from './references.ts';

const SELECTION_LENGTH = 8000;

export const selectionLabel = ({ text }: SourceSelection): string =>
  tx('「{text}」', { text: cardLabel({ excerpt: text }) });

function selectionText({ source, page, text }: SourceSelection): string {
  const name = baseName(source);
  const isPdf = sourceKindOf(name) === 'pdf';
  const head = mt(
    `我在原文里选中了这段话（${name} 第 ${page} ${isPdf ? '页' : '节'}）：`,
    `I selected this passage (${name}, ${isPdf ? 'page' : 'section'} ${page}):`,
  );
  // Every line gets the quote mark, so a passage of several paragraphs stays one quotation.
  return `${head}\n${clipAtBoundary(text, SELECTION_LENGTH).replace(/^/gm, '> ')}`;
}

async function deliver(
  key: string,
  id: string,
  draft: Draft,
  { skill, selections, ...extras }: Extras,
  mode: SendMode,
) {
  const vault = useAppStore.getState().vault!;
  const typed = draft.text.trim();
  const { collection } = splitKey(key);
  // The collections have to be read before their cards are looked up below. The Set keeps one from
  // being read twice.
  for (const set of new Set([collection, ...extras.cards.map(setOf)])) await vault.read(set);
  const cards = extras.cards.flatMap((card) => vault.card(card) ?? []);
  const [pictures, attached, files] = await Promise.all([
    storePictures(key, draft.attachments),
    loadCardAttachment(vault, cards),
    typed.includes('@') ? fileReferences(vault, collection) : [],
  ]);
  const references = typed.includes('@')
    ? referencesIn(typed, [...referenceCandidates(vault, collection), ...files])
    : [];
  // The session may have been removed during the waits above; nothing is noted or queued for it
  // then.
  if (!(key in useChatStore.getState().sessions)) return;
  for (const card of [...cards, ...references.flatMap((reference) => reference.card ?? [])]) noteKnownCard(key, card);

  const images = [...pictures.map(({ data }) => data), ...attached.images];
  const label = [attached.label, ...selections.map(selectionLabel)].filter(Boolean).join(' · ');
  const context = [attached.text, ...selections.map(selectionText), referencesText(references)].filter(Boolean);
  // Stays empty if nothing was typed, so a skill's prompt can go out alone.
  const wish = typed && tx('\n\n补充要求：{extra}', { extra: typed });
  steerOrQueue(key, skill ? skill.prompt + wish : typed || tx('请看图片'), {
    id,
    mode,
    display: typed,
    skill: skill?.name,
    images: images.length > 0 ? images : undefined,
    context: context.join('\n\n') || undefined,
    attach: {
      ...(label && { card: label }),
      ...((label || skill) && { chips: [{ ...extras, selections, skill }] }),
      ...(pictures.length > 0 && { images: pictures.map(({ path }) => path) }),
    },
  });
}

/** Sends what the composer holds and empties it. What can't go out comes back. */
export function sendFromChatComposer(key: string, mode: SendMode = 'followUp'): void {
  // A skill is enough to send without a draft; cards or passages alone are not.
  if (isBlank(draftOf(key)) && !extrasOf(key).skill) return;
  // Taken before anything is awaited, so what is typed meanwhile belongs to the next message.
  const [draft, extras] = [takeDraft(key), takeExtras(key)];
  sendInOrder(
    key,
    draft,
    (id) => deliver(key, id, draft, extras, mode),
    () => {
      returnDraft(key, draft);
      addExtras(key, extras);
    },
  );
}

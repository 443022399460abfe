/*
 * Builds the bracketed line that tells the model what is open and how its proposals stand.
 * ensureChat registers situationLine as the send context; it gets the session's state as an
 * argument and reads the rest from the app store at that moment.
 */
import { mt } from '@lumivane/core/i18n';
import { baseName, sourceKindOf } from '@lumivane/core/library';
import { useAppStore } from '../../frame/app/index.ts';
import { type ChatSession, isVibeKey, patchSession, splitKey } from '../chat/index.ts';
import { splitViewLine } from '../library-tools/index.ts';

function openThings(set: string): string[] {
  const { vault, set: open, source, page, pageCount, map } = useAppStore.getState();
  const name = vault?.sets.get(set)?.meta.name ?? set;
  const lines = [mt(`集合：${name}`, `Collection: ${name}`)];
  // The source, page and map in the store belong to the open collection, so a conversation of
  // another one gets only its collection's name.
  if (open !== set) return lines;
  if (source === null) lines.push(mt('没有打开原文', 'No source is open'));
  else {
    const isPdf = sourceKindOf(source) === 'pdf';
    const unit = isPdf ? '页' : '节';
    const place = mt(
      `，第 ${page} ${unit}，共 ${pageCount} ${unit}`,
      `, ${isPdf ? 'page' : 'section'} ${page} of ${pageCount}`,
    );
    lines.push(mt('打开的原文：', 'Open source: ') + baseName(source) + (pageCount > 0 ? place : ''));
  }
  const title = vault?.map(map ?? '')?.title;
  return [...lines, splitViewLine(set), title ? mt(`打开的脑图：${title}`, `Open map: ${title}`) : ''];
}

/** What the user has before them, and what became of the proposals. The latter is told once. */
export function situationLine(key: string, { ops = [], reviewReport }: ChatSession): string | undefined {
  if (isVibeKey(key)) return undefined;
  // Clears the report in the session only; the value taken from the argument is still used below.
  if (reviewReport) patchSession(key, { reviewReport: undefined });
  const waiting =
    ops.length > 0 &&
    mt(`你的 ${ops.length} 项提议还在等用户确认`, `${ops.length} of your proposals still wait for the user`);
  // The filter drops the empty map line, a false waiting and a missing report, so no stray
  // separators appear.
  const lines = [...openThings(splitKey(key).collection), waiting, reviewReport].filter(Boolean);
  return mt(`（${lines.join('。')}）`, `(${lines.join('. ')})`);
}

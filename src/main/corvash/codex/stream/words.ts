// What the main thread says: its reply, its thinking and its plan. Each comes in pieces or whole, never both ways.
import type { KvEvent } from '@lumivane/core/channels';
import type { JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { codexAsyncQuestions } from '../../questions/index.ts';
import { redactOutput } from '../../secrets/index.ts';
import { numberOf, textOf } from '../../streams/index.ts';

/**
 * Turns the main thread's items and their deltas into chat events. For replies and thinking, the
 * delta methods record the item's id, and the method for the whole item stays silent if it finds
 * it there. Plans work differently: their pieces are shown and also collected, and the end sends
 * the plan once more as a whole. The sets and maps live as long as the object, so one object has
 * to see both the deltas and the end of an item.
 */
export function createWords() {
  const streamed = new Set<string>();
  const asked = new Set<string>();
  const thinking = new Set<string>();
  /** The section that each streamed summary has reached. */
  const sections = new Map<string, number>();
  const plans = new Map<string, string>();

  function beginThinking(id: string): KvEvent[] {
    if (thinking.has(id)) return [];
    thinking.add(id);
    return [{ type: 'thinking' }];
  }

  return {
    message(id: string, item: JsonRecord, isComplete: boolean): KvEvent[] {
      // An async item without questions is treated as an ordinary reply.
      const questions = item.delivery === 'async' ? codexAsyncQuestions(item.questions) : [];
      if (questions.length === 0) {
        const text = textOf(item.text);
        return isComplete && text && !streamed.has(id) ? [{ type: 'delta', text, itemId: id }] : [];
      }
      // The questions may be there at the item's start and again at its end; whichever comes first
      // asks.
      if (asked.has(id)) return [];
      asked.add(id);
      const title = tx('Codex 想问你');
      return [{ type: 'ask_user', id: `codex-async-${id}`, questions, title, kind: 'question', async: true }];
    },

    messageDelta(params: JsonRecord): KvEvent[] {
      const [itemId, text] = [textOf(params.itemId), textOf(params.delta)];
      if (!text) return [];
      streamed.add(itemId);
      return [{ type: 'delta', text, itemId }];
    },

    reasoning(id: string, { summary }: JsonRecord, isComplete: boolean): KvEvent[] {
      if (!isComplete) return beginThinking(id);
      if (sections.has(id) || !Array.isArray(summary)) return [];
      // Blank parts go first, so that they leave no empty paragraphs between the others.
      const text = summary.filter((part) => /\S/.test(textOf(part))).join('\n\n');
      return text ? [{ type: 'thinking_delta', text: redactOutput(text) }] : [];
    },

    summaryDelta({ itemId, summaryIndex, delta }: JsonRecord): KvEvent[] {
      const [id, section, text] = [textOf(itemId), numberOf(summaryIndex), textOf(delta)];
      if (!text) return [];
      // The first piece is compared with its own section and gets no separator. Pieces of sections
      // 0, 0, 1 get none, none and a blank line.
      const separator = (sections.get(id) ?? section) === section ? '' : '\n\n';
      sections.set(id, section);
      // Thinking is announced here too, in case a piece comes without the item's start;
      // `beginThinking` does it once for each id.
      return [...beginThinking(id), { type: 'thinking_delta', text: separator + redactOutput(text) }];
    },

    plan(id: string, item: JsonRecord, isComplete: boolean): KvEvent[] {
      if (!isComplete) return [];
      // The finished item's own text wins; the collected pieces stand in if it is empty.
      const text = textOf(item.text) || (plans.get(id) ?? '');
      plans.delete(id);
      return /\S/.test(text) ? [{ type: 'plan', id, text }] : [];
    },

    planDelta({ itemId, delta }: JsonRecord): KvEvent[] {
      const [id, text] = [textOf(itemId), textOf(delta)];
      if (!id || !text) return [];
      plans.set(id, (plans.get(id) ?? '') + text);
      return [{ type: 'plan_delta', id, text }];
    },
  };
}

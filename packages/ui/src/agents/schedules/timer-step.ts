import type { ChatTimer } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';

export interface TimerStep {
  /** What the chat has afterwards. */
  timer: ChatTimer;
  send?: { text: string; display: string; auto: 'wake' | 'loop'; wish?: string };
}

const loopReminder = () =>
  mt(
    '（这是一个由你定节奏的循环。还要继续的话，在这一轮结束前调用 schedule_wakeup，prompt 写下一轮要做的事；不调用，循环就结束。）',
    '(This is a loop whose pace you set. To go on, call schedule_wakeup before this turn ends, with what the next round is to do as its prompt; if you do not, the loop ends.)',
  );

/** The one thing that the timer of an idle chat does now, if any. */
export function timerStep({ wake, loop }: ChatTimer, now: number): TimerStep | undefined {
  if (loop && loop.until <= now) return { timer: { wake, loop: undefined } };
  const counted = loop && { ...loop, runs: loop.runs + 1 };
  if (wake && wake.at <= now) {
    const text = loop && !loop.every ? `${wake.prompt}\n\n${loopReminder()}` : wake.prompt;
    // The model wrote the wake-up's words; only the loop's are the user's.
    const send = { text, display: wake.prompt, auto: loop ? 'loop' : 'wake', wish: loop?.prompt } as const;
    return { timer: { wake: undefined, loop: counted }, send };
  }
  if (counted?.every && (counted.next ?? 0) <= now) {
    const { prompt, every } = counted;
    const send = { text: prompt, display: prompt, auto: 'loop', wish: prompt } as const;
    return { timer: { wake, loop: { ...counted, next: now + every } }, send };
  }
  if (loop && !loop.every && !wake) return { timer: { wake, loop: undefined } };
}

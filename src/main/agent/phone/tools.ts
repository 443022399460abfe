import type { AgentTool } from '@earendil-works/pi-agent-core';
import { onOneLine } from '@lumivane/ai/desktop';
import { phoneLevel } from '@lumivane/ai/phone';
import type { AppWindow } from '@lumivane/runtime';
import { askQuestion, askStep, levelOf, permGuard } from '../../guard/index.ts';
import { aiComplete } from '../../models/index.ts';
import { phones } from '../../phone-control/index.ts';
import { turnOf } from '../turns/index.ts';

/** A subagent has a background screen of its own, where the phone has several. */
export const laneOf = (sid: string, loop: string): string => `${sid}#${loop.slice(loop.lastIndexOf('#') + 1)}`;

interface PhoneScope {
  window: AppWindow;
  sid: string;
  root(): string;
  /** A subagent or a workflow's worker. */
  asker?: { label: string; id?: string; run?: string; background?: boolean };
  seesImages?(): boolean;
}

/** The tools that operate the connected phone; none without one. Its cards show on this computer. */
export function phoneTools({ window, sid, root, asker, seesImages }: PhoneScope): AgentTool[] {
  const titled = (title: string) => onOneLine(asker ? `${asker.label} · ${title}` : title);
  return phones.tools({
    sid,
    ...(asker?.id && { lane: laneOf(sid, asker.id) }),
    denied: (call) => permGuard.denied(sid, call, root() || undefined),
    bypass: () => levelOf(sid) === 'bypass',
    level: () => phoneLevel(levelOf(sid)),
    canSee: () => seesImages?.() ?? true,
    // Nobody passes the user's words on to the others.
    steerable: !asker?.run && !asker?.background,
    onWait(isWaiting) {
      if (!asker) turnOf(sid)?.emit({ type: 'connecting', servers: [], ...(isWaiting && { phone: true }) });
    },
    look: (data, prompt, system, signal) =>
      aiComplete({ system, prompt, images: [{ data, mimeType: 'image/jpeg' }] }, signal),
    ask: ({ title, ...card }, signal) => askStep(window, sid, { ...card, title: titled(title), always: true }, signal),
    choose: ({ title, detail, options }, signal) =>
      askQuestion(window, sid, { title: titled(title), detail, options }, signal),
  });
}

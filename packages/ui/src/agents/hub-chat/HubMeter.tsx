/*
 * Shows how much of the context and of the quota a conversation has used, as a small double ring
 * with text and as a menu with one bar per limit. `useUsage` turns the session's figures into rows
 * and rings, and both the button and the menu call it, so the two views follow the same
 * calculation. Without rings neither of them renders. The menu can also start a compaction of the
 * context, and `HubMeter` places the button after the working copy dial.
 */
import { percentText, tx } from '@lumivane/core/i18n';
import { Shrink } from 'lucide-react';
import { useState } from 'react';
import { MenuLayer } from '../../kit/controls/index.ts';
import { useSession } from '../chat/index.ts';
import type { ChatViewProps, UsageMenuProps } from '../chat-places/index.ts';
import { attempt, useMinute } from '../composer/index.ts';
import { compactNumber, isPhonePage } from '../thread/index.ts';
import { useShell } from './choice.ts';
import { compactHubChat, orThrow } from './operations.ts';
import { quotaWindows, type Tone, usageRingModel } from './status.ts';
import { WorkingCopyDial } from './WorkingCopyDial.tsx';

/**
 * `pathLength={1}` makes the dash length a share of the circle: 0.25 draws a quarter. The gap of 1
 * keeps a second dash from appearing, and the rotation moves the start from the right to the top.
 */
function Arc({ r, width, share, tone }: { r: number; width: number; share: number; tone: Tone }) {
  return (
    <circle
      cx="10"
      cy="10"
      r={r}
      strokeWidth={width}
      pathLength={1}
      strokeDasharray={`${share} 1`}
      transform="rotate(-90 10 10)"
      data-tone={tone}
    />
  );
}

/** The context inside, the quota around it. */
function UsageRing({ ctx, ctxTone, lim, limTone }: { ctx?: number; ctxTone: Tone; lim?: number; limTone: Tone }) {
  // The minimum shares keep a small value visible as a short arc. A context of 0 is still drawn,
  // at 0.06, because the test is for undefined; a quota of 0 draws nothing. The inner ring ends at
  // radius 6.35 and the outer begins at 7.9, so they do not touch.
  return (
    <svg className="usage-ring" width="20" height="20" viewBox="0 0 20 20" aria-hidden="true">
      <circle cx="10" cy="10" r="5.25" strokeWidth="2.2" />
      {ctx !== undefined && <Arc r={5.25} width={2.2} share={Math.max(0.06, ctx)} tone={ctxTone} />}
      {lim ? <Arc r={8.6} width={1.4} share={Math.max(0.04, lim)} tone={limTone} /> : null}
    </svg>
  );
}

/**
 * Without a share the row is text alone, as for the model name. A share above 1 is capped, so 1.2
 * fills the bar and does not run past it.
 */
function UsageRow({ label, value, share, tone }: { label: string; value: string; share?: number; tone: Tone }) {
  return (
    <div className="usage-row">
      <span>{label}</span>
      <small>{value}</small>
      {share !== undefined && (
        <i>
          <i data-tone={tone} style={{ width: `${Math.min(1, share) * 100}%` }} />
        </i>
      )}
    </div>
  );
}

function useUsage(sessionKey: string) {
  const context = useSession(sessionKey, (session) => session.harnessCtx);
  const limits = useSession(sessionKey, (session) => session.limits);
  // The same `now` goes to the windows and to the rings, so that their times are reckoned from one
  // moment.
  const now = useMinute();
  const windows = quotaWindows(limits ?? [], now);
  const rings = usageRingModel(context && { used: context.used, win: context.window }, windows, now);
  return { context, windows, rings };
}

export function UsageMenu({ sessionKey, x, y, up, onClose }: UsageMenuProps) {
  const { context, windows, rings } = useUsage(sessionKey);
  const actual = useSession(sessionKey, (session) => session.actualModel);
  // Compaction works on the shell's session, so the button is disabled until there is one, and
  // while a turn runs.
  const isIdle = useSession(sessionKey, ({ running, harness }) => !running && Boolean(harness?.session));
  const shell = useShell(sessionKey);
  if (!rings) return null;
  // A window size of zero or undefined is left out, which gives the used tokens alone instead of a
  // pair such as `used / window`.
  const tokens = context && [context.used, ...(context.window ? [context.window] : [])].map(compactNumber).join(' / ');
  // A rejected window says that it is used up, whatever its percentage. For the bar, a `pct` of 40
  // becomes the share 0.4 and fills 40%; a `pct` of 0 gives an empty bar, and an undefined one
  // gives no bar.
  return (
    <MenuLayer
      x={x}
      y={y}
      onClose={onClose}
      className={up ? 'dial-menu up usage-menu' : 'dial-menu usage-menu'}
      label={tx('用量')}
    >
      {tokens && <UsageRow label={tx('上下文')} value={tokens} share={rings.ctx} tone={rings.ctxTone} />}
      {windows.map(({ window, label, pct, state, reset }) => (
        <UsageRow
          key={window}
          label={label}
          value={[
            state === 'rejected' ? tx('已用尽') : pct !== undefined && percentText(pct),
            reset && tx('{wait}后重置', { wait: reset }),
          ]
            .filter(Boolean)
            .join(' · ')}
          share={pct && pct / 100}
          tone={state}
        />
      ))}
      {actual && <UsageRow label={tx('模型')} value={actual} tone="ok" />}
      {shell?.caps.compact && !isPhonePage() && (
        <>
          <hr className="menu-sep" />
          <button
            type="button"
            role="menuitem"
            className="menu-item"
            disabled={!isIdle}
            onClick={() => {
              // The menu closes first, so it does not stay open over the chat while the compaction
              // runs.
              onClose();
              void attempt(() => orThrow(compactHubChat(sessionKey)));
            }}
          >
            <Shrink size={15} aria-hidden />
            {tx('压缩上下文')}
          </button>
        </>
      )}
    </MenuLayer>
  );
}

function Usage({ sessionKey }: ChatViewProps) {
  const { rings } = useUsage(sessionKey);
  // The button's rectangle at the click, which also serves as the open flag. The menu keeps the
  // place measured then, even if the button moves while it is open.
  const [at, setAt] = useState<DOMRect>();
  if (!rings) return null;
  // The menu is placed from the button's top right corner: a button with right 900 and top 700
  // puts it at x 620, y 694, opening upwards.
  return (
    <>
      <button
        type="button"
        className="dial hub-usage"
        title={rings.label}
        aria-label={rings.label}
        aria-haspopup="menu"
        aria-expanded={at !== undefined}
        onClick={(event) => setAt(event.currentTarget.getBoundingClientRect())}
      >
        <span>{[rings.main, rings.second, rings.wait].filter(Boolean).join(' · ')}</span>
        <UsageRing {...rings} />
      </button>
      {at && (
        <UsageMenu sessionKey={sessionKey} x={at.right - 280} y={at.top - 6} up onClose={() => setAt(undefined)} />
      )}
    </>
  );
}

export function HubMeter({ sessionKey }: ChatViewProps) {
  return (
    <>
      <WorkingCopyDial sessionKey={sessionKey} />
      <Usage sessionKey={sessionKey} />
    </>
  );
}

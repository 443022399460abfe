/*
 * Draws the panel at the window's right side and picks the tab that fills it. Which tab and file
 * are shown comes from the shared panel state, while the bot comes from the caller, so the
 * controls here change that state and hold none of their own. The inner component mounts when the
 * panel opens, so its layer, focus and width effects last as long as it is open.
 */
import type { BotListEntry } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { type CSSProperties, useEffect, useRef } from 'react';
import { IconButton, Segments, useFocusInside, useLayer } from '../../kit/controls/index.ts';
import { panelWidth, ResizableEdge } from '../../kit/drag/index.ts';
import { botColor } from '../list/index.ts';
import { ScreenTab, WorkScreenPeek } from '../screen/index.ts';
import { mayHaveScreen, useBotsStore } from '../store/index.ts';
import { DetailTab } from './Detail.tsx';
import { FilesTab } from './Files.tsx';
import { closePanel, openPanel, type PanelState, usePanel } from './panel-state.ts';
import { SettingsTab } from './Settings.tsx';
import './panel.css';

const INITIAL = 440;
const LEAST = 320;

/** Lies over the right part of the window: how a bot is steered, set up, and what it has made. */
export function BotPanel({ entry }: { entry: BotListEntry }) {
  const { open, tab, file } = usePanel();
  return open ? <OpenPanel entry={entry} tab={tab} file={file} /> : null;
}

function OpenPanel({ entry, tab, file }: { entry: BotListEntry } & Omit<PanelState, 'open'>) {
  const box = useRef<HTMLDivElement>(null);
  const hasScreen = useBotsStore((bots) => mayHaveScreen(bots, entry));
  // The fallback is made while rendering and leaves the chosen tab stored, so the screen comes
  // back by itself once the bot may have one.
  const shown = tab === 'screen' && !hasScreen ? 'detail' : tab;
  useLayer(box, true, closePanel);
  useFocusInside(box);
  // Leaves 80 pixels of the window free, but not at the cost of the least width: 1000 gives 920,
  // while 380 would give 300 and is raised to 320.
  const widest = Math.max(LEAST, window.innerWidth - 80);
  const width = Math.min(panelWidth('bot-panel', INITIAL).use(), widest);
  // What waits for an answer lies beside it.
  useEffect(() => {
    // Set on the root element, so that styles outside the panel can read it. The cleanup removes
    // it on closing; without that the room would stay reserved.
    const { style } = document.documentElement;
    style.setProperty('--docks-aside', `${width}px`);
    return () => void style.removeProperty('--docks-aside');
  }, [width]);
  // The detail tab is keyed by bot, so another bot starts it afresh, and neither a half-typed
  // draft nor an unfolded log passes between them.
  return (
    <>
      <button type="button" className="bot-veil" aria-label={tx('关闭')} tabIndex={-1} onClick={closePanel} />
      <aside
        ref={box}
        className="bot-panel"
        style={{ width, '--tint': botColor(entry.bot.avatar.color) } as CSSProperties}
        aria-label={entry.bot.name}
      >
        <header>
          <Segments
            label={entry.bot.name}
            value={shown}
            options={[
              { value: 'detail', label: tx('详情') },
              { value: 'settings', label: tx('设置') },
              ...(hasScreen ? [{ value: 'screen' as const, label: tx('屏幕') }] : []),
              { value: 'files', label: tx('文件') },
            ]}
            onChange={(next) => openPanel(next)}
          />
          <IconButton label={tx('关闭')} onClick={closePanel}>
            <X size={16} aria-hidden />
          </IconButton>
        </header>
        <div className="bot-panel-body">
          {(shown === 'detail' || shown === 'screen') && <WorkScreenPeek botId={entry.bot.id} />}
          {shown === 'detail' && <DetailTab key={entry.bot.id} entry={entry} />}
          {shown === 'settings' && <SettingsTab entry={entry} />}
          {shown === 'screen' && <ScreenTab entry={entry} />}
          {shown === 'files' && <FilesTab entry={entry} file={file} />}
        </div>
        {/* Last, so that the keyboard begins at the tabs. */}
        <ResizableEdge name="bot-panel" side="left" initial={INITIAL} min={LEAST} max={widest} />
      </aside>
    </>
  );
}

/*
 * Shows the state of the agents' screen, opens and closes it, lists its windows and edits how it
 * is made. It keeps no state of its own: what it draws comes from the status in its props. Actions
 * that answer with a status go to `take`, changed settings to `save`. Watching the picture is the
 * exception, as it only sends an action to the picture view and closes the settings.
 */
import { SCREEN_SIZES } from '@lumivane/ai/desktop';
import type { DesktopRequests, DesktopStatus, WorkScreenStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { PickerRow, Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import { tellPip } from './picture/pip-store.ts';

/**
 * Serves as label and as picker value, so `onChange` finds the size again by this text, for
 * example `1920 × 1080`. Two sizes with equal numbers would be the same option.
 */
const sizeName = ({ width, height }: { width: number; height: number }) => `${width} × ${height}`;

/**
 * The first case that fits wins. An open screen reads as open even if an error is set, and its
 * size is added only when a display is known.
 */
function stateText({ open, supported, display, driver, error }: WorkScreenStatus): string {
  if (open) return [tx('开着'), display && sizeName(display.bounds)].filter(Boolean).join(' · ');
  // What ails a driver stands beside it.
  if (error && !driver) return error;
  // From here the order matters too: only an unsupported screen gets to the last line, where a
  // driver state means that the driver has to be installed first.
  if (supported) return tx('关着');
  return driver ? tx('先装好下面的虚拟屏驱动') : tx('这台电脑上开不了');
}

interface WorkScreenSettingsProps {
  status: DesktopStatus;
  /** Shows the status that comes, or what went wrong. */
  take(answer: Promise<DesktopStatus>): Promise<void>;
  save(change: Parameters<DesktopRequests['desktop:set']>[0]): void;
  busy: boolean;
}

/** The agents’ own screen: what is on it, and how it is made. */
export function WorkScreenSettings({ status, take, save, busy }: WorkScreenSettingsProps) {
  const desktop = useAppStore((app) => app.platform?.desktop)!;
  const { screen, settings, available, platform } = status;
  // `open` is tested first in the button below: an open screen can be closed even after agents
  // were switched off, whereas opening needs `supported`, `enabled` and `available`.
  const { open, supported, windows } = screen;
  const isMac = platform === 'mac';

  // Sends 'show' because in `pipReducer` it also lifts an earlier dismissal, so the picture comes
  // back after the user had closed it.
  function watch(): void {
    tellPip({ type: 'show' });
    useAppStore.getState().patch({ settingsOpen: false });
  }
  return (
    <Section
      title={tx('工作屏')}
      note={tx('智能体把要用的窗口移到一块看不见的屏上操作，不占你的屏幕。你随时可以看它的画面，把窗口拿回来。')}
    >
      <Row label={tx('状态')} note={stateText(screen)}>
        {open && (
          <button type="button" className="btn s" onClick={watch}>
            {tx('看画面')}
          </button>
        )}
        {(open || supported) && (
          <button
            type="button"
            className="btn s"
            disabled={busy || !(open || (settings.enabled && available))}
            onClick={() => void take(desktop.screen(open ? 'close' : 'open'))}
          >
            {open ? tx('关闭') : tx('打开')}
          </button>
        )}
      </Row>
      {windows.map(({ id, app, title }) => (
        <Row key={id} label={title || app} note={title && title !== app && app}>
          <button
            type="button"
            className="btn s"
            title={tx('把窗口拿回主屏')}
            disabled={busy}
            onClick={() => void take(desktop.moveBack(id) as Promise<DesktopStatus>)}
          >
            {tx('拿回主屏')}
          </button>
        </Row>
      ))}
      {isMac && (
        <PickerRow
          label={tx('分辨率')}
          note={open && tx('下次打开时生效')}
          value={sizeName(settings.screen)}
          options={SCREEN_SIZES.map((size) => ({ value: sizeName(size), label: sizeName(size) }))}
          onChange={(name) => {
            // The `!` holds because the options are built from the same list with the same
            // `sizeName`.
            const { width, height } = SCREEN_SIZES.find((size) => sizeName(size) === name)!;
            // Leaves out `hidpi`, which has its own switch; that one in turn sends no size.
            save({ screen: { width, height } });
          }}
        />
      )}
      {isMac && (
        <SwitchRow
          label={tx('双倍像素')}
          note={tx('画面更清楚，也更费电')}
          checked={settings.screen.hidpi}
          onChange={(hidpi) => save({ screen: { hidpi } })}
        />
      )}
      <SwitchRow
        label={tx('Bot 无人值守时用工作屏')}
        checked={settings.botWorkScreen}
        onChange={(botWorkScreen) => save({ botWorkScreen })}
      />
    </Section>
  );
}

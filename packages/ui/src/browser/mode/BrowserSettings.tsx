/*
 * Shows the browser's settings and opens the dialogs for importing bookmarks and clearing history.
 * The search engine is read and set directly through its own store, while the two switches go
 * through the platform bridge. Their state is whatever the bridge last answered, so a switch moves
 * only after the reply has come.
 */
import type { BrowserSettings as Settings } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { PickerRow, Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import { SEARCH_ENGINES, type SearchEngine, searchEngine } from '../addresses/index.ts';
import { ImportDialog } from '../bookmarks/index.ts';
import { orSay } from '../controls/index.ts';
import { AdblockRow, ExtensionSection } from '../extensions/index.ts';
import { ClearHistoryDialog } from '../history/index.ts';
import { startBrowser } from './start.ts';

const ENGINES = (Object.keys(SEARCH_ENGINES) as SearchEngine[]).map((value) => ({ value, label: value }));

export function BrowserSettings() {
  // Render this only where the platform offers extensions; both assertions rely on it.
  const bridge = useAppStore((app) => app.platform!.extensions!);
  // Undefined until the first answer; meanwhile both switches show as on and are disabled.
  const [settings, setSettings] = useState<Settings>();
  // One state for both dialogs, so they can't be open together.
  const [dialog, setDialog] = useState<'import' | 'clear'>();
  // Sends just the changed field and replaces the whole state with the answer.
  const change = (wanted: Partial<Settings>) => void orSay(bridge.settings(wanted).then(setSettings));
  const close = () => setDialog(undefined);
  useEffect(startBrowser, []);
  // An empty change serves as a read: it asks for nothing new, and the answer fills the state.
  useEffect(() => void orSay(bridge.settings({}).then(setSettings)), [bridge]);
  return (
    <>
      <Section>
        <PickerRow label={tx('搜索引擎')} value={searchEngine.use()} options={ENGINES} onChange={searchEngine.set} />
        <AdblockRow />
        <SwitchRow
          label={tx('保持登录')}
          note={tx('重新打开 Lumivane 后，网站仍是登录状态')}
          checked={settings?.keepSessions ?? true}
          disabled={!settings}
          onChange={(keepSessions) => change({ keepSessions })}
        />
        <SwitchRow
          label={tx('保留下载记录')}
          note={tx('关掉后已有的记录会清空，文件照常下载')}
          checked={settings?.recordDownloads ?? true}
          disabled={!settings}
          onChange={(recordDownloads) => change({ recordDownloads })}
        />
      </Section>
      <Section
        title={tx('书签和浏览记录')}
        note={tx('书签、浏览记录和固定的标签页组存在书库的 .browser 文件夹里，跟着书库同步和备份。')}
      >
        <Row label={tx('书签')}>
          <button type="button" className="btn s" onClick={() => setDialog('import')}>
            {tx('导入书签')}
          </button>
        </Row>
        <Row label={tx('浏览记录')}>
          <button type="button" className="btn s" onClick={() => setDialog('clear')}>
            {tx('清除浏览记录')}
          </button>
        </Row>
      </Section>
      <ExtensionSection />
      {dialog === 'import' && <ImportDialog onClose={close} />}
      {dialog === 'clear' && <ClearHistoryDialog onClose={close} />}
    </>
  );
}

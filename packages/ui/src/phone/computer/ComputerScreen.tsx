/*
 * Shows either the phone's own conversations or the way to those of the paired computer. For the
 * computer, the state in `useComputer` decides between the pairing form, the computer's live page
 * and the kept copies, and the calls from `connection.ts` are made to move it along. The live page
 * is not rendered here: `PagePlace` draws an empty box and tells the platform's pane to lie over
 * it. Replies written in the kept view go to the store of drafts.
 */
import './computer.css';
import { tx } from '@lumivane/core/i18n';
import { ChevronLeft } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { useNarrow } from '../../kit/appearance/index.ts';
import { ConfirmDialog, IconButton, lazy } from '../../kit/controls/index.ts';
import { useOverlay } from '../frame/index.ts';
import { ChatList } from './ChatList.tsx';
import {
  beginComputer,
  connectComputer,
  forgetComputer,
  pairWith,
  returnToPage,
  useComputer,
  zarizePlace,
} from './connection.ts';
import { keepDraft, previewOf, selectChat, useKeptChats } from './kept.ts';
import { LinuxEnvBanner } from './LinuxEnvBanner.tsx';
import { PairForm } from './PairForm.tsx';
import { RemotePreview } from './RemotePreview.tsx';
import { WhereSwitch } from './WhereSwitch.tsx';

/**
 * The pause between attempts while the computer can't be reached.
 */
const RETRY_MS = 10_000;

/**
 * The module exports its screen by name, so it is wrapped as the `default` that `lazy` is given
 * here.
 */
const LocalChats = lazy(async () => ({ default: (await import('../../agents/zarize/index.ts')).ZarizeScreen }));

/** Zarize in the phone app: this phone's own conversations, or those of its computer. */
export function ComputerScreen() {
  const platform = useAppStore((app) => app.platform!);
  const place = zarizePlace.use();
  // Without `platform.linux` the computer's side shows whatever place is stored.
  if (place === 'computer' || !platform.linux) return <Computer />;
  return (
    <div className="computer">
      <header>
        <WhereSwitch />
      </header>
      <LinuxEnvBanner />
      {platform.agent && <LocalChats />}
    </div>
  );
}

/**
 * `pairing` has three states: undefined draws nothing, another falsy value asks for a pairing, and
 * a pairing leads to the page or the kept copies.
 */
function Computer() {
  const { pairing, pane, busy, listing } = useComputer();
  useEffect(() => {
    // The pane is looked at only after `beginComputer` has finished, and through `getState`, as
    // the `pane` of this closure is still that of the first render. An existing pane is left
    // alone, so coming back to this screen does not connect again from here.
    void beginComputer().then(() => {
      if (!useComputer.getState().pane) void connectComputer();
    });
  }, []);
  // Reduced to a boolean so that a new pane object that is still `down` does not restart the
  // interval.
  const isDown = pane?.k === 'down';
  useEffect(() => {
    if (!isDown) return;
    const again = () => void connectComputer();
    // Tries every ten seconds and also as soon as the browser reports a network. Both stop when
    // the pane leaves `down` or the screen closes.
    const timer = setInterval(again, RETRY_MS);
    addEventListener('online', again);
    return () => {
      clearInterval(timer);
      removeEventListener('online', again);
    };
  }, [isDown]);
  // Drawing nothing here keeps the pairing form from flashing up before the pairing is known.
  if (pairing === undefined) return null;
  if (!pairing)
    return (
      <div className="computer">
        <header>
          <WhereSwitch />
        </header>
        <PairForm
          busy={busy}
          err={pane?.k === 'error' ? pane.msg : undefined}
          onPair={(addresses, code) => void pairWith(addresses, code)}
        />
      </div>
    );
  // A standing connection alone is not enough for the page: while `listing` is set, the kept
  // conversations show instead.
  return pane?.k === 'ok' && !listing ? <PagePlace /> : <KeptChats name={pairing.name} />;
}

/** Where the app's own pane lies, which shows the computer's page. */
function PagePlace() {
  const place = useRef<HTMLDivElement>(null);
  const narrow = useNarrow();
  const overlay = useOverlay();
  // An open sidebar covers the page only in a narrow layout; settings and search do so at any
  // width.
  const panel = useAppStore((app) => app.settingsOpen || app.searchOpen || (narrow && app.sidebarOpen));
  const covered = overlay || panel;
  const pane = useAppStore((app) => app.platform!.webPane!);
  useEffect(() => {
    const measure = () => {
      // The pane is placed by the box's viewport coordinates, so the box has to be in the document
      // when this runs.
      const { x, y, width, height } = place.current!.getBoundingClientRect();
      void pane.setRect({ x, y, width, height });
    };
    // Observing reports the size once at the start, so the first rectangle is sent without a
    // separate call.
    const observer = new ResizeObserver(measure);
    observer.observe(place.current!);
    return () => observer.disconnect();
  }, [pane]);
  useEffect(() => {
    void pane.setVisible(!covered);
    // The pane outlives this component, so it is hidden on leaving; otherwise it would stay over
    // whatever shows next.
    return () => void pane.setVisible(false);
  }, [pane, covered]);
  return <div ref={place} className="computer-page" />;
}

/** What this phone knows while the computer's page does not show. */
function KeptChats({ name }: { name: string }) {
  const pane = useComputer((computer) => computer.pane);
  const kept = useKeptChats();
  const [forgetting, setForgetting] = useState(false);
  // A preview for the selected id switches from the list to that conversation; going back clears
  // the selection.
  const preview = previewOf(kept, kept.selected);
  const host = name || tx('电脑');
  // `Computer` shows this view with an `ok` pane only while `listing` is set, so the button then
  // leads back to a page that is already connected.
  const online = pane?.k === 'ok';
  return (
    <div className="computer">
      <header>
        <WhereSwitch onConnection={returnToPage} />
        <strong role="status">
          {online
            ? tx('已连上 {host}', { host })
            : pane?.k === 'down'
              ? tx('连不上 {host}', { host })
              : tx('正在找 {host}…', { host })}
        </strong>
        {online ? (
          <button type="button" className="btn s" onClick={returnToPage}>
            {tx('回到电脑')}
          </button>
        ) : (
          <button
            type="button"
            className="btn s"
            disabled={pane?.k === 'resolving'}
            onClick={() => void connectComputer(true)}
          >
            {tx('重新连接')}
          </button>
        )}
      </header>
      {preview ? (
        <>
          <div className="computer-title">
            <IconButton label={tx('所有对话')} onClick={() => selectChat(undefined)}>
              <ChevronLeft size={18} aria-hidden />
            </IconButton>
            <h2>{preview.title}</h2>
          </div>
          <RemotePreview preview={preview} />
          {preview.writable !== false && <Reply key={preview.id} id={preview.id} />}
        </>
      ) : (
        <>
          <ChatList />
          <button type="button" className="btn s computer-forget" onClick={() => setForgetting(true)}>
            {tx('断开这台电脑')}
          </button>
        </>
      )}
      {forgetting && (
        <ConfirmDialog
          title={tx('断开 {host}？', { host })}
          message={tx('手机上存的对话副本和没发出的回复会一起删掉。以后要重新配对。')}
          ok={tx('断开')}
          danger
          onDone={(confirmed) => {
            // The dialog closes on either answer, and only a confirmed one forgets the computer.
            setForgetting(false);
            if (confirmed) void forgetComputer();
          }}
        />
      )}
    </div>
  );
}

/** A reply waits here until the computer's page takes it. */
function Reply({ id }: { id: string }) {
  // The store is the only holder of the text: each keystroke goes through `keepDraft` and comes
  // back here, so a draft is still there after switching conversations.
  const text = useKeptChats(({ drafts }) => drafts.find((draft) => draft.id === id)?.text ?? '');
  const refused = useComputer((computer) => computer.refused);
  return (
    <label className="computer-reply">
      <textarea
        rows={3}
        placeholder={tx('先写下回复…')}
        aria-label={tx('回复')}
        value={text}
        onChange={({ currentTarget }) => keepDraft(id, currentTarget.value)}
      />
      <small role="status">
        {refused ? tx('电脑没有收下这条回复，它还在这里。') : text && tx('连上电脑后会放进那里的输入框，由你发送。')}
      </small>
    </label>
  );
}

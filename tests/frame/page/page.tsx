/*
 * Builds the page that the frame tests drive: the real application frame with small views
 * registered in its main, sidebar and inspector places, and one settings switch. Desk opens
 * dialogs and a menu and writes their answers into an output element, Draft puts a question on top
 * of a dialog, and Fragile fails on request. The registrations run before the render at the end,
 * so the frame finds them when it first draws. The store and the appearance functions are put on
 * window for the tests to call.
 */
import { App, registerSettingsPage, registerSettingsSection, registerView, useAppStore } from '@lumivane/ui/frame/app';
import { installAppearance, setAppearance, setTheme } from '@lumivane/ui/kit/appearance';
import { ConfirmDialog, Modal, PopupMenu, PromptDialog, SwitchRow } from '@lumivane/ui/kit/controls';
import { Settings } from 'lucide-react';
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import { webPlatform } from '../../../src/renderer/platform/web.ts';

/** The application's frame around a few views that do what others do in it. */
function Desk() {
  // One value holds whatever is open, so two of these can never be open at once. The coordinates
  // matter only for the menu; the buttons pass 0.
  const [open, setOpen] = useState<{ what: string; x: number; y: number } | null>(null);
  const [answers, setAnswers] = useState<string[]>([]);
  const close = () => setOpen(null);
  // Prompt and menu both end here. String turns a null into the word "null", so an answer without
  // text would leave a trace in the output too.
  const answer = (text: string | null) => {
    setAnswers((before) => [...before, String(text)]);
    close();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: stands for a canvas with a menu of its own
    <div
      style={{ height: '100%' }}
      onContextMenu={(event) => {
        // Keeps the browser's own context menu from opening over this one.
        event.preventDefault();
        setOpen({ what: 'menu', x: event.clientX, y: event.clientY });
      }}
    >
      {['prompt', 'draft'].map((what) => (
        <button key={what} type="button" className="btn s" onClick={() => setOpen({ what, x: 0, y: 0 })}>
          {what}
        </button>
      ))}
      <output>{answers.join()}</output>
      {open?.what === 'prompt' && <PromptDialog title="新建集合" initial="" ok="创建" onDone={answer} />}
      {open?.what === 'draft' && <Draft onClose={close} />}
      {open?.what === 'menu' && (
        <PopupMenu
          x={open.x}
          y={open.y}
          onClose={close}
          items={Array.from({ length: 12 }, (_, n) => ({ id: `${n}`, label: `第 ${n} 项`, run: () => answer(`${n}`) }))}
        />
      )}
    </div>
  );
}

function Draft({ onClose }: { onClose: () => void }) {
  // The question is drawn inside the draft's dialog, which gives two layers. Either answer merely
  // closes the question, so the text in the textarea stays.
  const [asking, setAsking] = useState(false);
  return (
    <Modal title="草稿" onClose={onClose}>
      <textarea className="text-input" />
      <button type="button" className="btn s" onClick={() => setAsking(true)}>
        清空
      </button>
      {asking && <ConfirmDialog title="清空？" message="" ok="清空" danger onDone={() => setAsking(false)} />}
    </Modal>
  );
}

function Fragile() {
  const [broken, setBroken] = useState(false);
  // Thrown while rendering and not in the click handler, because React's error boundaries catch
  // only the former. Mounting the component anew starts with broken at false, so a retry works.
  if (broken) throw new Error('纸卡住了');
  return (
    <button type="button" onClick={() => setBroken(true)}>
      弄坏
    </button>
  );
}

// Shown on the library screen only, while the sidebar and inspector views below set no condition.
registerView('main', { id: 'desk', label: () => '桌面', component: Desk, when: ({ screen }) => screen === 'library' });
registerView('sidebar', { id: 'side', label: () => '目录', component: () => <button type="button">目录项</button> });
registerView('inspector', { id: 'card', label: () => '卡片', component: Fragile });
registerSettingsPage({ id: 'general', label: () => '通用', icon: Settings, order: 0 });
registerSettingsSection({
  page: 'general',
  id: 'switch',
  component: () => <SwitchRow label="开关" checked onChange={() => {}} />,
});

/**
 * FramePage is taken from this object, so the tests' types follow whatever is added here.
 */
const frame = { app: useAppStore, setAppearance, setTheme };
export type FramePage = typeof frame;
Object.assign(window, { frame });

installAppearance();
createRoot(document.getElementById('root') as HTMLElement).render(<App platform={webPlatform()} />);

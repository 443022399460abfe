import { tx } from '@lumivane/core/i18n';
import { ChevronLeft, X } from 'lucide-react';
import { type MouseEvent, useEffect, useId, useRef } from 'react';
import { useNarrow } from '../../../kit/appearance/index.ts';
import { ErrorBoundary, IconButton, swallowNextClick, useFocusInside, useLayer } from '../../../kit/controls/index.ts';
import { useAppStore } from '../app-store.ts';
import { ApproversNote, ApproversOnly } from './ApproversOnly.tsx';
import { type SettingsPageEntry, settingsIndex, useSettingsPages, useSettingsSections } from './registry.ts';

/** The settings: a list of pages beside the chosen one, or on a narrow window first the list and then the page. */
export function SettingsPage() {
  const pages = useSettingsPages();
  const wanted = useAppStore((app) => app.settingsPage);
  const patch = useAppStore((app) => app.patch);
  const narrow = useNarrow();
  const box = useRef<HTMLDivElement>(null);
  const title = useId();
  const close = () => patch({ settingsOpen: false });
  const pressBeside = (event: MouseEvent) => {
    if (event.target !== event.currentTarget) return;
    swallowNextClick();
    close();
  };
  useLayer(box, true, close);
  // The keyboard begins at the page that is shown, not at the first of the list.
  useEffect(() => {
    box.current?.querySelector<HTMLElement>('nav [aria-current]')?.focus({ preventScroll: true });
  }, []);
  useFocusInside(box);
  // In a narrow window the list and the page take turns, and the pressed button goes with its side.
  // biome-ignore lint/correctness/useExhaustiveDependencies: they take turns with the wanted page
  useEffect(() => {
    const at = document.activeElement;
    if (!box.current?.contains(at) || at?.checkVisibility?.() === false) box.current?.focus({ preventScroll: true });
  }, [wanted]);
  const page = pages.find(({ id }) => id === wanted) ?? pages[0];
  if (!page) return null;
  const PhoneIndex = settingsIndex();
  const rows = pages.map(({ id, label, icon }) => ({
    id,
    name: label(),
    icon,
    open: () => patch({ settingsPage: id }),
  }));

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the backdrop only repeats what Escape does
    <div className="settings-backdrop" onMouseDown={pressBeside}>
      <div
        ref={box}
        className={wanted === null ? 'settings' : 'settings in-page'}
        role="dialog"
        aria-modal="true"
        aria-labelledby={title}
        tabIndex={-1}
      >
        <div className="settings-pages">
          <h1 id={title}>{tx('设置')}</h1>
          {narrow && PhoneIndex ? (
            <PhoneIndex rows={rows} />
          ) : (
            <nav className="settings-list" aria-label={tx('设置')}>
              {rows.map(({ id, name, icon: PageIcon, open }) => (
                <button key={id} type="button" aria-current={id === page.id ? 'page' : undefined} onClick={open}>
                  <PageIcon size={16} aria-hidden />
                  <span>{name}</span>
                </button>
              ))}
            </nav>
          )}
        </div>
        <Page page={page} onBack={() => patch({ settingsPage: null })} />
        <IconButton className="settings-close" label={tx('关闭')} onClick={close}>
          <X size={16} aria-hidden />
        </IconButton>
      </div>
    </div>
  );
}

function Page({ page, onBack }: { page: SettingsPageEntry; onBack: () => void }) {
  const sections = useSettingsSections(page.id);
  return (
    <div className="settings-page" key={page.id}>
      <header>
        <IconButton className="only-narrow" label={tx('返回')} onClick={onBack}>
          <ChevronLeft size={18} aria-hidden />
        </IconButton>
        <h2>{page.label()}</h2>
      </header>
      <p className="settings-missing">{tx('这一页的内容没能载入')}</p>
      {sections.map(({ id, component: Section, approversOnly }) => (
        <ErrorBoundary key={id} label={page.label()}>
          {approversOnly ? (
            <ApproversOnly>
              <Section />
              <ApproversNote />
            </ApproversOnly>
          ) : (
            <Section />
          )}
        </ErrorBoundary>
      ))}
    </div>
  );
}

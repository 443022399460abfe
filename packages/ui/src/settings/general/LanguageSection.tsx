/*
 * Shows the offered languages as chips and lets downloaded packs be deleted. A click goes to
 * `switchLang`, and the component follows the work through the language pack store, which holds
 * the busy language, the bytes received and the last error. `downloadHint` and `Progress` read the
 * same store, one for the size of a pack and the other for the state of its download.
 */
import { getLang, LANGS, type Lang, percentText, tx } from '@lumivane/core/i18n';
import { Download, LoaderCircle, Trash2 } from 'lucide-react';
import { useEffect } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton, Row, Section } from '../../kit/controls/index.ts';
import {
  installedLangs,
  offeredLangs,
  refreshPackIndex,
  removePack,
  switchLang,
  useLangPackStore,
} from './language-packs.ts';

/** The languages of the interface. Choosing another one restarts the application in it. */
export function LanguageSection() {
  // While `busy` names a language every chip is disabled, so a second switch can't be started from
  // here. The click handler drops a rejected switch because `error` is what the note displays.
  const { busy, error } = useLangPackStore();
  const installed = installedLangs();
  const current = getLang();
  // A phone only loads its page anew.
  const restarts = useAppStore(({ platform }) => platform?.setLang !== undefined);
  useEffect(() => {
    // A failed refresh is not reported; a language whose size isn't in the index gets a hint
    // without one.
    refreshPackIndex().catch(() => {});
  }, []);
  // Chinese, English and the language in use get no delete button, even when they count as
  // installed.
  const removable = LANGS.filter(({ id }) => installed.includes(id) && !['zh', 'en', current].includes(id));

  return (
    <Section
      // In every language, so that somebody who can't read this one finds it.
      title={current === 'en' ? tx('语言') : `${tx('语言')} · Language`}
      note={
        error === null ? (
          restarts && tx('换一种语言会重新启动 Lumivane。')
        ) : (
          <span role="alert">{tx('语言包下载失败：{error}', { error })}</span>
        )
      }
    >
      <div className="lang-grid">
        {offeredLangs().map(({ id, name, bcp47 }) => (
          <button
            key={id}
            type="button"
            lang={bcp47}
            className={id === current ? 'lang-chip on' : 'lang-chip'}
            aria-pressed={id === current}
            disabled={busy !== null}
            title={installed.includes(id) ? undefined : downloadHint(id)}
            onClick={() => id !== current && switchLang(id).catch(() => {})}
          >
            {name}
            {busy === id ? <Progress /> : !installed.includes(id) && <Download size={13} aria-hidden />}
          </button>
        ))}
      </div>
      {removable.map(({ id, name, bcp47 }) => (
        <Row key={id} label={<span lang={bcp47}>{name}</span>}>
          <IconButton label={tx('删除语言包')} onClick={() => removePack(id)}>
            <Trash2 size={15} aria-hidden />
          </IconButton>
        </Row>
      ))}
    </Section>
  );
}

function downloadHint(lang: Lang): string {
  const size = useLangPackStore.getState().index[lang]?.size;
  const text = tx('下载语言包');
  // The size is in bytes. 5000 gives 4.88 and so 5 KB, while 300 would round to 0 and is raised to
  // 1 KB.
  return size === undefined ? text : `${text} · ${Math.max(1, Math.round(size / 1024))} KB`;
}

function Progress() {
  const { got, total } = useLangPackStore();
  // A total of 0 can't give a percentage, so a spinner stands in and the division below is
  // avoided. With 500 of 2000 bytes that division gives 25.
  if (total === 0) return <LoaderCircle className="spin" size={13} aria-label="…" />;
  return <small>{percentText(Math.round((got / total) * 100))}</small>;
}

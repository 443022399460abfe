/*
 * Searches the model hub and opens one result to pick a variant for download. Both the search and
 * the detail view ask through `useHubAnswer`, which ties each answer to the function that asked
 * for it and so tells a current answer from a stale one. `HubDialog` holds the query and the
 * opened id; setting the id lays the detail view over the hidden list, and clearing it brings the
 * list back. A download that has started closes the whole dialog.
 */
import type { HubEntry, HubQuery } from '@lumivane/core/channels';
import { langTag, tx } from '@lumivane/core/i18n';
import { ChevronLeft, LoaderCircle } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { cleanErrorText } from '../../frame/app/index.ts';
import { IconButton, Modal, Picker, Row, Segments } from '../../kit/controls/index.ts';
import { bytesText, Failure, FitTag, factLine, paramsText } from './facts.tsx';
import type { LocalService } from './service.ts';

/**
 * With neither `value` nor `error` the answer is still awaited, and `NoAnswer` shows a spinner.
 */
interface HubAnswer<T> {
  value?: T;
  error?: string;
  retry(): void;
}

/** Asks when `ask` has stayed the same for `delayMs`; an answer to an earlier one is dropped. */
function useHubAnswer<T>(ask: () => Promise<T>, delayMs = 0): HubAnswer<T> {
  // Stored together with the function it answers, so a new `ask` makes the old answer stale in the
  // very same render and old results never stand under a new query. `ask` has to keep its identity
  // between renders, by useCallback for instance: a fresh function each time would never match its
  // own answer, and the asking would go on without end.
  const [answer, setAnswer] = useState<{ to: typeof ask; value?: T; error?: string }>();
  const current = answer?.to === ask ? answer : undefined;
  useEffect(() => {
    // Once an answer is there, even an error, nothing more is asked until `ask` changes or `retry`
    // clears it.
    if (current) return;
    // Clearing the timer stops a request that hasn't been sent yet; for one already under way this
    // flag makes its late answer fall away.
    let wanted = true;
    const timer = setTimeout(() => {
      ask().then(
        (value) => wanted && setAnswer({ to: ask, value }),
        (error) => wanted && setAnswer({ to: ask, error: cleanErrorText(error) }),
      );
    }, delayMs);
    return () => {
      wanted = false;
      clearTimeout(timer);
    };
  }, [ask, delayMs, current]);
  // Clearing the answer changes `current`, which runs the effect again, delay included.
  return { ...current, retry: () => setAnswer(undefined) };
}

function NoAnswer({ answer: { error, retry } }: { answer: HubAnswer<unknown> }) {
  return (
    <div className="model-search-empty" aria-busy={!error}>
      <Failure text={error} />
      {error ? (
        <button type="button" className="btn s" onClick={retry}>
          {tx('重试')}
        </button>
      ) : (
        <LoaderCircle className="spin" size={18} aria-hidden />
      )}
    </div>
  );
}

function Result({ entry, onOpen }: { entry: HubEntry; onOpen: () => void }) {
  // In English, 1234 reads 1.2K.
  const count = (n: number) => n.toLocaleString(langTag(), { notation: 'compact' });
  const label = (
    <>
      {entry.name}
      {entry.local && <span className="local-tag good">{tx('已下载')}</span>}
      <FitTag fit={entry.fit} />
    </>
  );
  const note = factLine(
    entry.author,
    entry.params && paramsText(entry.params),
    entry.quant,
    entry.vision && tx('能看图'),
    tx('{n} 次下载', { n: count(entry.downloads) }),
    `♡ ${count(entry.likes)}`,
  );
  return (
    <button type="button" className="model-search-result" onClick={onOpen}>
      <Row label={label} note={note}>
        <span className="local-value">{entry.size ? bytesText(entry.size) : ''}</span>
      </Row>
    </button>
  );
}

interface DetailProps {
  local: LocalService;
  id: string;
  onBack: () => void;
  onStarted: () => void;
}

function Detail({ local, id, onBack, onStarted }: DetailProps) {
  // The callback stays the same while the model does, as `useHubAnswer` requires. There is no
  // delay here, since a click asks just once.
  const answer = useHubAnswer(useCallback(() => local.detail(id), [local, id]));
  const [starting, setStarting] = useState(false);
  const [failure, setFailure] = useState('');
  const detail = answer.value;

  // `starting` locks the buttons of all variants, so no second download can be requested while the
  // first request is pending. Success leaves it set, because `onStarted` closes the dialog; a
  // failure unlocks the buttons and shows its reason above the list.
  function download(variant: string): void {
    setStarting(true);
    setFailure('');
    local.download(id, variant).then(onStarted, (error) => {
      setStarting(false);
      setFailure(cleanErrorText(error));
    });
  }

  const facts =
    detail &&
    factLine(
      detail.format.toUpperCase(),
      detail.params && paramsText(detail.params),
      detail.vision && tx('能看图'),
      detail.license && tx('许可：{name}', { name: detail.license }),
    );
  // Shown in place of any download failure. The buttons of a gated model are disabled as well.
  const gatedText = tx('这个模型要先在模型库申请权限，不能在这里下载。请换一个别人发布的版本');
  return (
    <>
      <div className="model-search-head">
        <IconButton label={tx('返回')} autoFocus onClick={onBack}>
          <ChevronLeft size={18} />
        </IconButton>
        <Row label={id} note={facts} />
      </div>
      <Failure text={detail?.gated ? gatedText : failure} />
      <div className="rows model-search-list">
        {!detail && <NoAnswer answer={answer} />}
        {detail?.variants.length === 0 && <p className="model-search-empty">{tx('这里没有能运行的模型文件')}</p>}
        {detail?.variants.map(({ name, size, fit }) => {
          // A recommended variant that doesn't fit in memory gets neither the tag nor the
          // highlighted button, though its size alone doesn't stop the download.
          const recommended = name === detail.recommended && fit !== 'no';
          const label = (
            <>
              {name}
              {recommended && <span className="local-tag good">{tx('推荐')}</span>}
              <FitTag fit={fit} />
            </>
          );
          return (
            <Row key={name} label={label} note={bytesText(size)}>
              <button
                type="button"
                className={recommended ? 'btn p' : 'btn s'}
                disabled={starting || detail.gated}
                onClick={() => download(name)}
              >
                {tx('下载')}
              </button>
            </Row>
          );
        })}
      </div>
    </>
  );
}

interface HubDialogProps {
  local: LocalService;
  mlxSupported: boolean;
  onClose: () => void;
}

/** Searches the public model hub, and starts the download of a variant. */
export function HubDialog({ local, mlxSupported, onClose }: HubDialogProps) {
  // Read on the first render only. Without MLX support the format stays `gguf`, since the switch
  // for it isn't drawn either.
  const [query, setQuery] = useState<Required<HubQuery>>({
    query: '',
    format: mlxSupported ? 'mlx' : 'gguf',
    sort: 'downloads',
    uncensored: false,
  });
  const [opened, setOpened] = useState<string>();
  // `change` makes a new `query` object each time, which makes a new `search`, and that is what
  // triggers the next request.
  const search = useCallback(() => local.search(query), [local, query]);
  // Each key restarts the 400 ms wait, so three letters typed quickly send one request. While
  // there is text, a change of format or sort waits too; with the field empty it is asked at once.
  const answer = useHubAnswer(search, query.query ? 400 : 0);
  const change = (fields: HubQuery) => setQuery({ ...query, ...fields });
  // While a model is open the filters and the list are hidden rather than unmounted, and query and
  // answer live in this component. Going back therefore shows the same results without another
  // request.
  return (
    <Modal title={tx('添加本地模型')} width={620} closeButton onClose={onClose}>
      <div className="model-search">
        {opened && <Detail local={local} id={opened} onBack={() => setOpened(undefined)} onStarted={onClose} />}
        <div className="model-search-filters" hidden={Boolean(opened)}>
          <input
            className="text-input"
            type="search"
            aria-label={tx('搜索模型')}
            placeholder={tx('搜索模型')}
            // biome-ignore lint/a11y/noAutofocus: the dialog is opened to search
            autoFocus
            value={query.query}
            onChange={(event) => change({ query: event.currentTarget.value })}
          />
          {mlxSupported && (
            <Segments
              label={tx('格式')}
              value={query.format}
              options={[
                { value: 'mlx', label: 'MLX' },
                { value: 'gguf', label: 'GGUF' },
              ]}
              onChange={(format) => change({ format })}
            />
          )}
          <Picker
            title={tx('排序')}
            value={query.sort}
            options={[
              { value: 'downloads', label: tx('下载最多') },
              { value: 'likes', label: tx('喜欢最多') },
              { value: 'lastModified', label: tx('最近更新') },
            ]}
            onChange={(sort) => change({ sort })}
          />
          <label>
            <input
              type="checkbox"
              checked={query.uncensored}
              onChange={(event) => change({ uncensored: event.currentTarget.checked })}
            />
            {tx('无审查')}
          </label>
        </div>
        <div className="rows model-search-list" hidden={Boolean(opened)}>
          {!answer.value && <NoAnswer answer={answer} />}
          {answer.value?.length === 0 && <p className="model-search-empty">{tx('没有匹配的模型')}</p>}
          {answer.value?.map((entry) => (
            <Result key={entry.id} entry={entry} onOpen={() => setOpened(entry.id)} />
          ))}
        </div>
      </div>
    </Modal>
  );
}

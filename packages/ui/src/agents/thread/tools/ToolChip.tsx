import { tx } from '@lumivane/core/i18n';
import { CircleX, SquareArrowOutUpRight } from 'lucide-react';
import { Fragment, type ReactNode, useMemo, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';
import type { ToolCall } from '../../chat/index.ts';
import { DiffCounts, DiffFileView } from '../diff/DiffView.tsx';
import { ExactCode, spellOutHidden } from '../ExactText.tsx';
import { isWebAddress, linksFromToolOutput } from '../links.ts';
import { Caret, Spinner } from '../marks.tsx';
import { ToolMedia } from '../media/ToolMedia.tsx';
import { openChatUrl } from '../open.ts';
import { mediaKindOf } from '../paths.ts';
import { useChatPlace } from '../place.ts';
import { CommandOutput } from './CommandOutput.tsx';
import { diffOfCall } from './digest.ts';
import { type ActionKind, actionKindOf, kindIcon, toolIcon, toolLabel } from './kinds.ts';
import {
  cutText,
  shownDetail,
  toolDoneLabel,
  toolFate,
  toolGroupLabel,
  toolRunningLabel,
  toolTimingParts,
} from './labels.ts';
import { mapOpener } from './library.ts';
import { TodoList, todosOf } from './TodoList.tsx';
import './tools.css';

export interface ToolChipOptions {
  onOpenPath?: (path: string) => void;
  onOpenBrowser?: () => void;
  root?: string;
}

export interface ToolChipProps {
  call: ToolCall;
  options?: ToolChipOptions;
  timing?: boolean;
  /** The call has not begun: it waits for the user's word. */
  waiting?: boolean;
  /** Stands after the chip. */
  extra?: ReactNode;
}

/**
 * Mounted only while the chip is open, so a folded call costs no rendering of its output.
 */
function ChipBody({ call, onOpenPath }: { call: ToolCall; onOpenPath?: (path: string) => void }) {
  const { name, args, detail, kvr, t } = call;
  const files = diffOfCall(call);
  // False for tools that run no command. For those that do, the detail stands in when the
  // arguments hold no command text.
  const command = actionKindOf(name) === 'run' && (typeof args?.command === 'string' ? args.command : detail);
  const todos = todosOf(call);
  // The model reads the exit code in the first line; here it stands above the output.
  const output = (command ? kvr?.out?.replace(/^(?:退出码|Exit code) -?\d+(?:\n|$)/, '') : kvr?.out) ?? '';
  let content: ReactNode = <CommandOutput text={output} exit={kvr?.exit} />;
  if (files.length > 0) content = files.map((file) => <DiffFileView key={file.path} file={file} onOpen={onOpenPath} />);
  else if (todos.length > 0) content = <TodoList todos={todos} />;
  return (
    <div className="chip-body">
      {command && (
        <pre className="chip-command">
          <ExactCode text={command} />
        </pre>
      )}
      {content}
      {t && <div className="chip-timing">{toolTimingParts(t).join(' · ')}</div>}
    </div>
  );
}

function FoundSites({ output }: { output: string }) {
  // Kept for as long as the output is the same, so that opening the chip doesn't search it again.
  const links = useMemo(() => linksFromToolOutput(output, 8), [output]);
  return links.map(({ url, title }) => (
    <a key={url} className="chip-site" href={url} title={title ?? url} target="_blank" rel="noreferrer">
      {new URL(url).host.replace(/^www\./, '')}
    </a>
  ));
}

/** One tool call in a line. A finished one opens to its output or its changes. */
export function ToolChip({ call, options = {}, timing = false, waiting = false, extra }: ToolChipProps) {
  const [open, setOpen] = useState(false);
  const { sessionKey } = useChatPlace();
  const { name, status, path, kvr, t } = call;
  const { onOpenPath, onOpenBrowser, root } = options;
  const kind = actionKindOf(name);
  // A directory listing without a detail of its own shows the root instead; other kinds show
  // nothing there.
  const detail = call.detail || (kind === 'list' && root) || '';
  const running = status === 'run';

  // Of a library that is still being read no map is known yet.
  useAppStore(() => mapOpener(call) !== undefined);
  // What a click opens, with the file first: a path that can be opened replaces the map. Browser
  // calls take the caller's handler even if it is undefined, which leaves them without an action.
  // A fetch opens its detail only if that is a web address.
  let act = mapOpener(call);
  if (path && onOpenPath) act = () => onOpenPath(path);
  else if (kind === 'browser') act = onOpenBrowser;
  else if (kind === 'fetch' && isWebAddress(detail)) act = () => openChatUrl(sessionKey, detail);

  // Counts of lines appear only for writes and edits that succeeded; a diff of another kind of
  // call is still shown in the body.
  const files = status === 'ok' && (kind === 'write' || kind === 'edit') ? diffOfCall(call) : [];
  const sum = (side: 'added' | 'removed') => files.reduce((total, file) => total + file[side], 0);
  const opens = !running && Boolean(kvr?.out || kvr?.diff || kind === 'run' || kind === 'todo');
  const Icon = status === 'err' ? CircleX : toolIcon(name);
  const Detail = kind === 'run' || kind === 'find' ? 'code' : 'span';
  // "已写入" would claim what a refused or failed call did not do.
  const label = status === 'ok' || kvr?.exit !== undefined ? toolDoneLabel(call) : toolLabel(name);
  // A decision that stands after the chip says it already.
  const fate = extra ? undefined : toolFate(call, running && waiting);
  // Built once for both cases below: inside a button when there is something to open, else in a
  // plain span.
  const head = (
    <>
      {running && !waiting ? <Spinner /> : <Icon size={14} aria-hidden />}
      {running && !waiting ? (
        <span className="chip-detail">{spellOutHidden(toolRunningLabel(call))}</span>
      ) : (
        <>
          <span className="chip-label">{label}</span>
          {detail && kind !== 'agent' && kind !== 'workflow' && (
            <Detail className="chip-detail" title={detail}>
              {spellOutHidden(cutText(shownDetail({ ...call, detail }), 300))}
            </Detail>
          )}
        </>
      )}
      {files.length > 0 && <DiffCounts added={sum('added')} removed={sum('removed')} />}
      {Boolean(kvr?.exit) && <span className="chip-failed">{tx('退出码 {code}', { code: kvr!.exit! })}</span>}
      {fate && <span className={running ? 'chip-timing' : 'chip-failed'}>{fate}</span>}
      {timing && t && <span className="chip-timing">{toolTimingParts(t).join(' · ')}</span>}
      {opens && <Caret />}
    </>
  );
  const media = kvr?.media ?? [];
  // At most two images are shown in the line, while HTML pages aren't limited: five images and
  // three pages give five previews.
  const images = media.filter((file) => mediaKindOf(file) === 'image').slice(0, 2);
  const pages = media.filter((file) => mediaKindOf(file) === 'html');

  return (
    <div className="chip" data-status={status} data-tool={name}>
      <div className="chip-line">
        {opens || act ? (
          <button
            type="button"
            className="chip-head"
            aria-expanded={opens ? open : undefined}
            onClick={opens ? () => setOpen(!open) : act}
          >
            {head}
          </button>
        ) : (
          <span className="chip-head">{head}</span>
        )}
        {opens && act && status === 'ok' && (
          <IconButton className="chip-open" label={tx('打开')} onClick={act}>
            <SquareArrowOutUpRight size={13} />
          </IconButton>
        )}
        {images.length + pages.length > 0 && (
          <ToolMedia paths={[...images, ...pages]} root={root} revision={kvr?.mediaRev} />
        )}
        {extra}
        {kind === 'search' && status === 'ok' && kvr?.out && <FoundSites output={kvr.out} />}
      </div>
      {opens && open && <ChipBody call={call} onOpenPath={onOpenPath} />}
      {running && kvr?.live && (
        <div className="chip-body">
          <CommandOutput text={kvr.live} running />
        </div>
      )}
    </div>
  );
}

/**
 * A call counts as failed by its status or by an exit code other than 0. A missing or null code
 * doesn't count, so a call that still runs isn't a failure.
 */
export const countFailed = (calls: ToolCall[]): number =>
  calls.filter(({ status, kvr }) => status === 'err' || kvr?.exit).length;

export interface ToolRunGroupProps {
  kind: ActionKind | undefined;
  calls: ToolCall[];
  render: (call: ToolCall) => ReactNode;
}

/** Several calls of one kind, folded into one row. */
export function ToolRunGroup({ kind, calls, render }: ToolRunGroupProps) {
  const [open, setOpen] = useState(false);
  const failed = countFailed(calls);
  // Without a kind the first call lends its icon, so such a group must hold at least one call.
  const Icon = kind ? kindIcon(kind) : toolIcon(calls[0]!.name);
  return (
    <div className="chip">
      <button type="button" className="chip-head" aria-expanded={open} onClick={() => setOpen(!open)}>
        {calls.some(({ status }) => status === 'run') ? <Spinner /> : <Icon size={14} aria-hidden />}
        <span className="chip-label">{toolGroupLabel(kind, calls)}</span>
        {failed > 0 && <span className="chip-failed">{tx('{n} 个出错', { n: failed })}</span>}
        <Caret />
      </button>
      {open && (
        <div className="chip-nested">
          {calls.map((call) => (
            <Fragment key={call.id}>{render(call)}</Fragment>
          ))}
        </div>
      )}
    </div>
  );
}

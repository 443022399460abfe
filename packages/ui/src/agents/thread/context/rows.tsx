/*
 * Draws the rows of a context view: messages, tools, groups of tools and attached files.
 * ContextRow keeps the open state and lays out head, token count and body, while the message, tool
 * and group rows hand it a head and a function that makes the body. A group's body is made of tool
 * rows, which gives two levels of opening. File rows have a layout and open state of their own,
 * since they show a turn and a status instead of tokens.
 */
import type { ContextItem, ContextPart } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { plainTerminalText } from '@lumivane/core/text';
import { File, FolderOpen } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useAssetUrl } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';
import { CopyButton } from '../../../text/markdown/index.ts';
import { Caret } from '../marks.tsx';
import { compactNumber } from '../numbers.ts';
import { joinRoot, shortPath } from '../paths.ts';
import { agentBridge, isPhonePage } from '../place.ts';
import { type ContextFile, type ContextTool, toolGroupsOf } from './breakdown.ts';

interface ContextRowProps {
  head: ReactNode;
  tokens: number;
  failed?: boolean;
  startsOpen?: boolean;
  /** Made only while the row is open. */
  children: () => ReactNode;
}

export function ContextRow({ head, tokens, failed, startsOpen = false, children }: ContextRowProps) {
  // Stays undefined until the first click, so startsOpen decides up to then, even if it changes
  // between renders. After a click the user's choice wins.
  const [chosen, setChosen] = useState<boolean>();
  const open = chosen ?? startsOpen;
  return (
    <div className={failed ? 'context-row failed' : 'context-row'}>
      <button type="button" className="context-head" aria-expanded={open} onClick={() => setChosen(!open)}>
        <Caret />
        {head}
        <span className="context-tokens">{compactNumber(tokens)}</span>
      </button>
      {open && <div className="context-body">{children()}</div>}
    </div>
  );
}

/**
 * Cuts before cleaning, so that a very long tool result costs no more than 400 characters of work.
 * Line breaks and runs of blanks shrink to one space, which keeps the preview on a single line.
 */
export const oneLine = (text: string): string => plainTerminalText(text.slice(0, 400)).replace(/\s+/g, ' ');

/**
 * Functions instead of strings, so that the label is looked up at each render and not once when
 * the module loads.
 */
const ROLES: Record<ContextItem['role'], () => string> = {
  system: () => tx('系统'),
  user: () => tx('我'),
  assistant: () => tx('AI'),
  tool: () => tx('工具'),
};

/**
 * The placeholder for empty text is needed only in the last case, because calls, pictures and
 * thinking already bring a label of their own.
 */
function previewText({ kind, name, text }: ContextPart): string {
  if (kind === 'call') return `${name}(…)`;
  if (kind === 'image') return tx('［图片］');
  return kind === 'thinking' ? tx('［思考］') + oneLine(text) : oneLine(text) || tx('（空）');
}

function Part({ part: { kind, name = '', text } }: { part: ContextPart }) {
  if (kind === 'image') return <div className="context-picture">{tx('图片')}</div>;
  return (
    <>
      {kind === 'thinking' && <span className="chat-tag">{tx('思考')}</span>}
      {kind === 'call' && <span className="chat-tag">{tx('调用 {name}', { name })}</span>}
      <pre>{text || tx('（空）')}</pre>
    </>
  );
}

export function ContextItemRow({ item: { role, parts, tokens }, number }: { item: ContextItem; number: number }) {
  // Text or a result is preferred even when thinking or a call comes before it. Only a message
  // without parts leaves this undefined, and the head then shows the placeholder for empty
  // content.
  const preview = parts.find(({ kind }) => kind === 'text' || kind === 'result') ?? parts[0];
  // If the preview is itself a call, the head already names it, so no tag for calls is added.
  const calls = preview?.kind === 'call' ? [] : parts.filter(({ kind }) => kind === 'call');
  // Gathers the whole message for copying, with blank lines between parts. A call gets its name in
  // front, since its text alone would not say what was called.
  const whole = () => parts.map(({ kind, name, text }) => (kind === 'call' ? `${name} ${text}` : text)).join('\n\n');
  const head = (
    <>
      <span className="context-number">{number}</span>
      <b>{(role === 'tool' && preview?.name) || ROLES[role]()}</b>
      <span className="context-preview">{preview ? previewText(preview) : tx('（空）')}</span>
      {calls.length > 0 && (
        <span className="chat-tag">
          {calls.length === 1 ? calls[0]!.name : tx('{length} 个调用', { length: calls.length })}
        </span>
      )}
    </>
  );
  // One part with an error is enough to mark the whole message as failed.
  return (
    <ContextRow head={head} tokens={tokens} failed={parts.some(({ error }) => error)}>
      {() => (
        <>
          <CopyButton text={whole} />
          {parts.map((part, at) => (
            <Part key={at} part={part} />
          ))}
        </>
      )}
    </ContextRow>
  );
}

export function ContextToolRow({ tool: { name, description, tokens } }: { tool: ContextTool }) {
  const head = (
    <>
      <code>{name}</code>
      <span className="context-preview">{oneLine(description)}</span>
    </>
  );
  return (
    <ContextRow head={head} tokens={tokens}>
      {() => <pre>{description}</pre>}
    </ContextRow>
  );
}

export function ContextToolGroups({ tools }: { tools: ContextTool[] }) {
  // A lone group starts open, because there is nothing to choose between; with two or more, all
  // start closed.
  const groups = toolGroupsOf(tools);
  return groups.map(({ id, name, tools: own, tokens }) => (
    <ContextRow
      key={id}
      tokens={tokens}
      startsOpen={groups.length === 1}
      head={
        <>
          <b>{name}</b>
          <span className="context-preview">{tx('{length} 个工具', { length: own.length })}</span>
        </>
      }
    >
      {() => own.map((tool) => <ContextToolRow key={tool.name} tool={tool} />)}
    </ContextRow>
  ));
}

export interface ContextFileRowProps {
  file: ContextFile;
  collection: string;
  root?: string;
}

export function ContextFileRow({ file: { kind, path, turn, inCtx }, collection, root }: ContextFileRowProps) {
  const [open, setOpen] = useState(false);
  const isImage = kind === 'image';
  // A hook has to run on every render, so a file that is not a picture passes null instead of
  // skipping the call.
  const url = useAssetUrl(collection, isImage ? path : null);
  // Stays undefined, and so hides the folder button, for pictures, without a root, on a phone page
  // or when the bridge is absent. The click passes on only the folder part of the path: docs/a.txt
  // gives docs/, and a.txt, which has no folder, gives a single dot.
  const openFolder = root && !isImage && !isPhonePage() ? agentBridge()?.openFolder : undefined;
  // Only pictures are reported as dropped from the context; other files carry no such mark and are
  // described as being in the project.
  const state = !isImage ? tx('在项目里') : inCtx ? tx('在上下文中') : tx('已从上下文省略');
  const head = (
    <>
      {url ? <img className="context-thumb" src={url} alt="" /> : <File size={14} aria-hidden />}
      <span className="context-preview" title={path}>
        {isImage ? shortPath(path) : path.replace(/^uploads\//, '')}
      </span>
      <span className="context-tokens">{tx('第 {n} 轮', { n: turn })}</span>
      <span className={inCtx ? 'chat-tag on' : 'chat-tag'}>{state}</span>
    </>
  );
  return (
    <div className="context-row">
      {isImage ? (
        <button type="button" className="context-head" aria-expanded={open} onClick={() => setOpen(!open)}>
          {head}
        </button>
      ) : (
        <div className="context-head">
          {head}
          {openFolder && (
            <IconButton
              label={tx('打开所在文件夹')}
              onClick={() => openFolder(joinRoot(root, path.replace(/[^/]*$/, '') || '.')).catch(() => {})}
            >
              <FolderOpen size={14} />
            </IconButton>
          )}
        </div>
      )}
      {open && url && <img className="context-image" src={url} alt={shortPath(path)} />}
    </div>
  );
}

/*
 * Lists browser extensions and installs, opens, switches and removes them, once in a drop-down
 * menu and once in a settings section. Both read one store, so a change made in either shows in
 * the other. Requests that alter the extensions end in `change`, which waits for them and then
 * loads the list anew. Installs pass through `install` first, which raises a flag that disables
 * the buttons for installing.
 */
import type { ExtensionInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { FolderOpen, Plus, Puzzle, Settings2, SlidersHorizontal, Trash2 } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { create } from 'zustand';
import { openSettings, useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog, IconButton, Section } from '../../kit/controls/index.ts';
import { Dropdown, orSay, Spinner, Switch, say } from '../controls/index.ts';
import { AdblockItem } from './adblock.tsx';

/**
 * Captures an extension's id from a store address: 32 letters from a to p with a word boundary on
 * both sides, so a longer run of letters does not match. `.*` is greedy: if two such runs occur,
 * the later one is taken.
 */
const STORE_PAGE = /^https:\/\/chromewebstore\.google\.com\/detail\/.*\b([a-p]{32})\b/;

const useStore = create<{ list: ExtensionInfo[]; isInstalling: boolean }>(() => ({ list: [], isInstalling: false }));

const bridge = () => useAppStore.getState().platform!.extensions!;

/** The list is read again also after a failure, which may have left an entry with its error. */
async function change(request?: Promise<unknown>): Promise<void> {
  // Without a request this is a plain reload, as on mount.
  await orSay(request);
  await orSay(
    bridge()
      .list()
      .then((list) => useStore.setState({ list })),
  );
}

/**
 * A `null` answer says nothing. An answer can also carry an `error`, which is said in place of the
 * success text; a rejected request passes through `then` and reaches `orSay` in `change`. The flag
 * stays up until the list has been read again.
 */
async function install(request: Promise<ExtensionInfo | null>): Promise<void> {
  useStore.setState({ isInstalling: true });
  await change(
    request.then((info) => info && say(info.error ?? tx('装好了「{name}」，刷新网页后生效', { name: info.name }))),
  );
  useStore.setState({ isInstalling: false });
}

function useExtensions() {
  useEffect(() => void change(), []);
  return useStore();
}

function ExtensionRow({ info, onOpen, children }: { info: ExtensionInfo; onOpen(): void; children?: ReactNode }) {
  const { id, name, version, icon, enabled, error, popup, options } = info;
  // An entry with an error stays listed, but its pages can't be opened, even while it is enabled.
  const works = enabled && !error;
  function open(page: 'popup' | 'options'): void {
    onOpen();
    void orSay(bridge().openPage(id, page));
  }
  return (
    <div className={enabled ? 'web-row' : 'web-row off'}>
      <button type="button" className="web-row-main" disabled={!works || !popup} onClick={() => open('popup')}>
        {icon ? (
          <img className="web-icon" src={icon} alt="" width={16} height={16} />
        ) : (
          <Puzzle className="web-icon" size={16} aria-hidden />
        )}
        <span className="web-row-text">
          <span>{name}</span>
          <small className={error && 'bad'}>{error ?? version}</small>
        </span>
      </button>
      {works && options && (
        <IconButton label={tx('插件的选项')} onClick={() => open('options')}>
          <SlidersHorizontal size={14} aria-hidden />
        </IconButton>
      )}
      {children}
      <Switch
        label={name}
        title={enabled ? tx('停用⟨动作⟩') : tx('启用⟨动作⟩')}
        checked={enabled}
        onChange={(on) => {
          // Shows the new position before the bridge answers. The row is found by object identity,
          // so if the list has been replaced since the render, nothing changes here; `change` then
          // brings in the state that the bridge reports.
          useStore.setState(({ list }) => ({
            list: list.map((each) => (each === info ? { ...info, enabled: on } : each)),
          }));
          void change(bridge().toggle(id, on));
        }}
      />
    </div>
  );
}

function Entries({ url, close, children }: { url: string; close(): void; children: ReactNode }) {
  const { list, isInstalling } = useExtensions();
  // It is `undefined` when the tab is not on an extension's page; the entry for installing is also
  // left out when the id is already listed.
  const offered = STORE_PAGE.exec(url)?.[1];
  return (
    <>
      <AdblockItem />
      {children}
      {list.map((info) => (
        <ExtensionRow key={info.id} info={info} onOpen={close} />
      ))}
      <hr className="menu-sep" />
      {offered && !list.some(({ id }) => id === offered) && (
        <button
          type="button"
          className="menu-item"
          disabled={isInstalling}
          onClick={() => install(bridge().install(offered))}
        >
          {isInstalling ? <Spinner /> : <Plus className="web-icon" size={16} aria-hidden />}
          {tx('安装这一页的插件')}
        </button>
      )}
      <button
        type="button"
        className="menu-item"
        onClick={() => {
          close();
          openSettings('browser');
        }}
      >
        <Settings2 className="web-icon" size={16} aria-hidden />
        {tx('安装和管理插件…')}
      </button>
    </>
  );
}

/** `url` is the tab's address: on an extension's page in the store, the menu offers to install it. */
export const ExtensionMenu = ({ url, children }: { url: string; children: ReactNode }) => (
  <Dropdown label={tx('插件')} icon={<Puzzle size={16} aria-hidden />} width={300}>
    {(close) => (
      <Entries url={url} close={close}>
        {children}
      </Entries>
    )}
  </Dropdown>
);

export function ExtensionSection() {
  const { list, isInstalling } = useExtensions();
  const [link, setLink] = useState('');
  const [doomed, setDoomed] = useState<ExtensionInfo>();
  return (
    <Section title={tx('插件')} note={tx('插件能看到、也能改动你打开的网页，只装信得过的。需要 Manifest V3。')}>
      {list.map((info) => (
        <ExtensionRow key={info.id} info={info} onOpen={() => useAppStore.getState().patch({ settingsOpen: false })}>
          <IconButton label={tx('移除插件')} onClick={() => setDoomed(info)}>
            <Trash2 size={14} aria-hidden />
          </IconButton>
        </ExtensionRow>
      ))}
      <form
        className="web-tools"
        onSubmit={(event) => {
          event.preventDefault();
          // One promise serves two followers, so a single request is sent. The first empties the
          // input on success and leaves the link in place after a failure; its empty handler keeps
          // that branch from becoming an unhandled rejection, while `install` passes the failure
          // on to be reported.
          const installed = bridge().install(link);
          installed.then(
            () => setLink(''),
            () => {},
          );
          void install(installed);
        }}
      >
        <input
          className="text-input"
          aria-label={tx('Chrome 网上应用店的链接，或插件 ID')}
          placeholder={tx('Chrome 网上应用店的链接，或插件 ID')}
          spellCheck={false}
          value={link}
          onChange={(event) => setLink(event.currentTarget.value)}
        />
        <button type="submit" className="btn s" disabled={isInstalling || !link.trim()}>
          {isInstalling && <Spinner size={14} />}
          {tx('安装')}
        </button>
        <IconButton
          label={tx('加载解压好的插件…')}
          disabled={isInstalling}
          onClick={() => install(bridge().loadUnpacked())}
        >
          <FolderOpen size={16} aria-hidden />
        </IconButton>
      </form>
      {doomed && (
        <ConfirmDialog
          title={tx('移除插件')}
          message={tx('「{name}」和它存下的数据都会移除。', { name: doomed.name })}
          ok={tx('移除')}
          danger
          onDone={(confirmed) => {
            // The dialog closes on either answer. `doomed` in this closure still holds the
            // extension, so its id is at hand after the state is cleared.
            setDoomed(undefined);
            if (confirmed) void change(bridge().remove(doomed.id));
          }}
        />
      )}
    </Section>
  );
}

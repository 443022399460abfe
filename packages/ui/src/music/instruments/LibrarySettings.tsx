import './instruments.css';
import { tx } from '@lumivane/core/i18n';
import { Ellipsis } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { sizeText } from '../../frame/updates/index.ts';
import { IconButton, type MenuItem, PopupMenu, Row, Section } from '../../kit/controls/index.ts';
import { DropCards } from './DropCards.tsx';
import { addFolders } from './drops.ts';
import { libraryErrorText } from './errors.ts';
import { showLibraryError } from './library.ts';
import { PackPlaces, type UsedLocation } from './PackPlaces.tsx';
import { revealLabel } from './pack-menu.ts';
import { callLibrary, libraryBridge } from './port.ts';
import type { LibraryError } from './protocol.ts';

interface Usage {
  locations: UsedLocation[];
  previewsBytes: number;
  mounts: { id: string; path: string; name: string }[];
}

const LOW_SPACE = 5e9;

interface LocationRowProps {
  location: Usage['locations'][number];
  run: (command: string, args?: Record<string, unknown>) => void;
}

function locationItems({ location, run }: LocationRowProps): MenuItem[] {
  const { id, path, primary, available, packs } = location;
  const removal = packs.length > 0 ? tx('移除（里面还有 {n} 个包，先移走）', { n: packs.length }) : tx('移除');
  return [
    {
      id: 'default',
      label: location.default ? tx('已是默认（新装的乐器放这里）') : tx('设为默认（新装的乐器放这里）'),
      disabled: location.default || !available,
      run: () => run('setDefaultLocation', { id }),
    },
    { id: 'reveal', label: revealLabel(), disabled: !available, run: () => void libraryBridge()?.reveal(path) },
    {
      id: 'remove',
      label: primary ? tx('移除（主位置不能移除）') : removal,
      danger: true,
      disabled: primary || packs.length > 0,
      run: () => run('removeLocation', { id }),
    },
  ];
}

function LocationRow(props: LocationRowProps) {
  const { path, available, freeBytes, packs, packsBytes } = props.location;
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const facts = [
    !available && tx('未连接'),
    available && freeBytes !== null && freeBytes < LOW_SPACE && tx('空间不足'),
    freeBytes !== null && tx('剩余 {n}', { n: sizeText(freeBytes) }),
    tx('{n} 个包', { n: packs.length }),
    packsBytes > 0 && sizeText(packsBytes),
  ];
  return (
    <Row label={path} note={facts.filter(Boolean).join(' · ')}>
      <IconButton label={tx('更多')} onClick={({ clientX, clientY }) => setMenu({ x: clientX, y: clientY })}>
        <Ellipsis size={15} aria-hidden />
      </IconButton>
      {menu && <PopupMenu {...menu} items={locationItems(props)} label={path} onClose={() => setMenu(null)} />}
    </Row>
  );
}

/** Where sounds lie on this computer, and what they take up. */
export default function LibrarySettings() {
  const [usage, setUsage] = useState<Usage | null>(null);
  const [error, setError] = useState<LibraryError | null>(null);

  const load = useCallback(async () => {
    const answer = await callLibrary<Usage>('usage');
    if (answer.ok) setUsage(answer.result);
    setError(answer.ok ? null : answer.error);
  }, []);
  useEffect(() => void load(), [load]);

  const run = async (command: string, args?: Record<string, unknown>) => {
    const answer = await callLibrary(command, args);
    if (!answer.ok) showLibraryError(answer.error);
    await load();
  };
  const addLocation = async () => {
    const picked = await libraryBridge()?.pickFolder();
    if (!picked) return;
    if ('path' in picked) await run('addLocation', { path: picked.path });
    else useAppStore.getState().showToast(tx('这个文件夹不能放乐器库'));
  };
  if (error) return <Section title={tx('资源库')} note={libraryErrorText(error)} />;
  if (!usage) return <Section title={tx('资源库')} note={tx('正在查看…')} />;
  const { locations, mounts, previewsBytes } = usage;
  return (
    <>
      <Section title={tx('我的音色文件夹')} note={tx('文件留在原处，音乐工程直接从那里读。')}>
        {mounts.map(({ id, name, path }) => (
          <Row key={id} label={name} note={path}>
            <button type="button" className="btn s" onClick={() => void run('unmount', { id })}>
              {tx('卸下')}
            </button>
          </Row>
        ))}
        <Row label={tx('SF2、SFZ 或采样')}>
          <button type="button" className="btn s" onClick={() => void addFolders().then(load)}>
            {tx('添加音色文件夹…')}
          </button>
        </Row>
        <DropCards />
      </Section>
      <Section title={tx('存放位置')} note={tx('还没有可以下载乐器的地方。放进这个文件夹的音色会自己出现在资源库里。')}>
        {locations.map((location) => (
          <LocationRow key={location.id} location={location} run={(...command) => void run(...command)} />
        ))}
        <Row label={tx('其他硬盘或文件夹')}>
          <button type="button" className="btn s" onClick={() => void addLocation()}>
            {tx('添加位置…')}
          </button>
        </Row>
        <Row label={tx('试听缓存')} note={sizeText(previewsBytes)}>
          <button
            type="button"
            className="btn s"
            disabled={previewsBytes === 0}
            onClick={() => void run('clearPreviews')}
          >
            {tx('清空')}
          </button>
        </Row>
      </Section>
      <PackPlaces locations={locations} moved={() => void load()} />
    </>
  );
}

/*
 * Offers the videos and sounds of a guest page for download. The menu fetches a listing when it
 * mounts, when the address changes and when the guest's media change, and draws nothing while
 * there is nothing to offer. A plain file downloads at a click; a stream or the site's own video
 * first needs a choice of quality. That choice needs both tools, so an install prompt stands in
 * its place until a reloaded listing reports them.
 */
import type { Api } from '@lumivane/core/capabilities';
import type { FoundMedia, GrabFormats } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { ChevronLeft, ChevronRight, Film, MonitorDown, Music } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { sizeText } from '../../frame/updates/index.ts';
import { Dropdown, orSay, Spinner } from '../controls/index.ts';

type Grab = Api['grab'];
type Listing = Awaited<ReturnType<Grab['list']>>;
/**
 * Leaves out the guest, which the entries bind, so the quality rows deal with options alone.
 */
type Download = (options: Parameters<Grab['download']>[1]) => void;

const Entry = ({
  icon,
  label,
  note,
  onClick,
}: {
  icon: ReactNode;
  label: string;
  note?: ReactNode;
  onClick(): void;
}) => (
  <button type="button" className="menu-item" onClick={onClick}>
    <span className="menu-icon">{icon}</span>
    <span className="menu-label">{label}</span>
    <span className="menu-keys">{note}</span>
  </button>
);

const Problem = ({ text }: { text: string }) => (
  <p className="web-note bad" role="alert">
    {text}
  </p>
);

const FILM = <Film size={15} aria-hidden />;
const MUSIC = <Music size={15} aria-hidden />;
/**
 * Gives undefined for a missing size and for zero, so the note stays blank.
 */
const sized = (bytes?: number) => (bytes ? sizeText(bytes) : undefined);

function InstallPrompt({ grab, onInstalled }: { grab: Grab; onInstalled(): void }) {
  // Undefined while no install is known to run, which is when the install button shows.
  const [progress, setProgress] = useState<{ stage: string; received: number; total: number }>();
  const [problem, setProblem] = useState('');
  // The subscription starts on mount, not at the click, so reports of an install that is already
  // running show here too. What it returns is the effect's cleanup.
  useEffect(() => grab.onInstall(setProgress), [grab]);
  function install(): void {
    setProblem('');
    // Set before the first report comes, so the button gives way to the progress bar at once and
    // can't be pressed twice.
    setProgress({ stage: 'yt-dlp', received: 0, total: 0 });
    grab.install().then(onInstalled, (error) => {
      // Brings the button back beside the error, so the user can try again. On success the reload
      // replaces this prompt instead.
      setProgress(undefined);
      setProblem(cleanErrorText(error));
    });
  }
  if (progress && progress.stage !== 'done') {
    // With an unknown total, the bar's maximum is twice what has arrived: 5 MB of 10 MB, always
    // half full. Before the first byte it is 1, since a maximum of zero isn't valid.
    const { stage, received, total } = progress;
    return (
      <div className="web-note" role="status">
        {tx('正在下载 {stage}…', { stage })} {sized(received)}
        <progress className="web-progress" value={received} max={total || received * 2 || 1} />
      </div>
    );
  }
  return (
    <>
      <p className="web-note">{tx('下载这种视频要用两个免费的工具：yt-dlp 和 ffmpeg。只需要装一次。')}</p>
      {problem && <Problem text={problem} />}
      <Entry icon={<MonitorDown size={15} aria-hidden />} label={tx('安装下载工具')} onClick={install} />
    </>
  );
}

/** The best quality and the sound can be had at once; the others come when the video has been asked. */
function Qualities({ grab, guest, item, download }: { grab: Grab; guest: number; item?: string; download: Download }) {
  // Undefined while the request runs, an object when it succeeds and an error text when it fails.
  const [formats, setFormats] = useState<GrabFormats | string>();
  useEffect(() => {
    grab.formats(guest, { item }).then(setFormats, (error) => setFormats(cleanErrorText(error)));
  }, [grab, guest, item]);
  // The first two entries don't depend on this, so they work during the request and after a
  // failure. In the labels, 1080 at 30 frames reads 1080p, and at 59.94 it reads 1080p60.
  const known = typeof formats === 'object' ? formats : undefined;
  return (
    <>
      <Entry
        icon={FILM}
        label={tx('最高画质')}
        note={!formats && <Spinner size={13} />}
        onClick={() => download({ item })}
      />
      <Entry
        icon={MUSIC}
        label={tx('只要音频')}
        note={sized(known?.audio)}
        onClick={() => download({ item, audioOnly: true })}
      />
      {known?.qualities.map(({ height, fps = 0, hdr, size }) => (
        <Entry
          key={height}
          icon={FILM}
          label={`${height}p${fps > 30 ? Math.round(fps) : ''}${hdr ? ' HDR' : ''}`}
          note={sized(size)}
          onClick={() => download({ item, height })}
        />
      ))}
      {typeof formats === 'string' && <Problem text={formats} />}
    </>
  );
}

function nameOf({ url, kind }: FoundMedia): string {
  const name = URL.parse(url)?.pathname.split('/').at(-1) || url;
  return kind === 'file' ? name : `${kind.toUpperCase()} · ${name}`;
}

interface EntriesProps {
  grab: Grab;
  guest: number;
  listing: Listing;
  reload(): void;
  close(): void;
}

function Entries({ grab, guest, listing: { site, items, tools }, reload, close }: EntriesProps) {
  // The stream whose qualities are shown; undefined means the first level of the menu.
  const [stream, setStream] = useState<FoundMedia>();
  const download: Download = (options) => {
    // Closes the menu without waiting for the download, which goes on after the entries are gone.
    close();
    void orSay(grab.download(guest, options));
  };
  // Without an item this asks for the video of the page itself. The key makes React start afresh
  // for another item, so formats of one are not shown under another.
  const qualities = (item?: string) =>
    tools.ytdlp && tools.ffmpeg ? (
      <Qualities key={item} grab={grab} guest={guest} item={item} download={download} />
    ) : (
      <InstallPrompt grab={grab} onInstalled={reload} />
    );
  if (stream)
    return (
      <>
        <Entry
          icon={<ChevronLeft size={15} aria-hidden />}
          label={nameOf(stream)}
          onClick={() => setStream(undefined)}
        />
        <hr className="menu-sep" />
        {qualities(stream.id)}
      </>
    );
  // Files start to download from this level, while other kinds open the second one, as their arrow
  // shows.
  return (
    <>
      {site && <div className="menu-heading">{tx('这一页的视频')}</div>}
      {site && qualities()}
      {items.length > 0 && <div className="menu-heading">{tx('网页加载过的视频和音频')}</div>}
      {items.map((item) => (
        <Entry
          key={item.id}
          icon={item.audio ? MUSIC : FILM}
          label={nameOf(item)}
          note={item.kind === 'file' ? sized(item.size) : <ChevronRight size={14} aria-hidden />}
          onClick={() => (item.kind === 'file' ? download({ item: item.id }) : setStream(item))}
        />
      ))}
    </>
  );
}

/** Shows on a known video site, and wherever the page has loaded media. */
export function VideoMenu({ guest, url }: { guest: number; url: string }) {
  // Asserts that the platform can grab media, so this may be mounted only where it can.
  const grab = useAppStore((app) => app.platform!.grab!);
  const [listing, setListing] = useState<Listing>();
  // A failed request is logged and leaves the listing before it in place. The install prompt uses
  // this too, to learn that the tools are there.
  const reload = () => void grab.list(guest).then(setListing, console.error);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another address may be another site
  useEffect(() => {
    reload();
    // Changes are reported for other guests as well, so those are passed over. The returned
    // function ends the subscription before the effect runs again.
    return grab.onChanged((changed) => changed === guest && reload());
  }, [grab, guest, url]);
  // Also covers the time before the first listing arrives, so no button appears that might vanish
  // again.
  if (!listing || (!listing.site && listing.items.length === 0)) return null;
  return (
    <Dropdown label={tx('下载视频')} icon={<MonitorDown size={16} aria-hidden />} width={300} role="menu">
      {(close) => <Entries grab={grab} guest={guest} listing={listing} reload={reload} close={close} />}
    </Dropdown>
  );
}

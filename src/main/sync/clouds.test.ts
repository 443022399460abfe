/*
 * Runs the real cloud access and sync driver against a fake drive held in memory. Each device has
 * a temporary folder with its own library, settings and secrets, and devices share content only
 * through the drive they are given. Connecting goes through the whole sign-in, with a function
 * playing the user in the browser, and then waits for the first run to end. After that a test
 * changes files on either side, calls `syncNow`, and compares library and drive.
 */
import { hash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { CLOUD_PORT, type CloudId } from '@lumivane/core/channels';
import { inText } from '@lumivane/core/sync';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { createClouds } from './clouds.ts';
import { createDriver } from './driver.ts';
import { fakeDrive } from './drives/fake-drives.ts';
import { runsInThread } from './run-in-thread.ts';
import { createSecrets, tokenFile } from './secrets.ts';
import { createSettings } from './settings.ts';

// The system may have given the real port to another program's connection.
vi.mock('@lumivane/core/channels', async (original) => ({
  ...(await original<object>()),
  CLOUD_PORT: 20_000 + (process.pid % 10_000),
}));

type Drive = ReturnType<typeof fakeDrive>;
/**
 * The spaces around the id are deliberate: `connect` trims them, and the sign-in test expects
 * `app` in the token request.
 */
const CLIENT = { clientId: ' app ', clientSecret: 'hush' };

const returnTo = (address: URL, query: string) =>
  fetch(`${address.searchParams.get('redirect_uri')!.replace(/localhost:\d+/, `127.0.0.1:${CLOUD_PORT}`)}?${query}`, {
    headers: { Connection: 'close' },
  });
/**
 * Must send back the `state` of the address it was given, since an answer with another one does
 * not end the wait.
 */
const consent = (address: URL) => returnTo(address, `code=granted&state=${address.searchParams.get('state')}`);

/** A computer with a library of its own, whose user does this in the browser. */
function device({ request }: Drive, inBrowser: (address: URL) => Promise<unknown> = consent) {
  const dataFolder = mkdtempSync(join(tmpdir(), 'kq-clouds-'));
  onTestFinished(() => rmSync(dataFolder, { recursive: true }));
  const inLibrary = (path: string) => join(dataFolder, 'library', path);
  mkdirSync(inLibrary(''));
  let config: Record<string, unknown> = { sync: { auto: false } };
  const host = {
    settings: createSettings(
      () => config,
      (record) => (config = record),
    ),
    secrets: createSecrets(dataFolder, {
      // Reversing the bytes is enough to make the stored form differ from the text, and doing it
      // twice gives the text back.
      encrypt: async (text) => Buffer.from(text).reverse(),
      decrypt: async (bytes) => String(Buffer.from(bytes).reverse()),
    }),
    request,
    changed() {},
  };
  // If `inBrowser` rejects, the sign-in fails too, with the message that the browser could not be
  // opened.
  const clouds = createClouds(host, async (address) => void (await inBrowser(new URL(address))));
  const ports = {
    clouds,
    dataFolder,
    root: () => inLibrary(''),
    missingRoot: () => undefined,
    tellWindows() {},
    run: runsInThread(dataFolder),
    stopTransfers() {},
  };
  const driver = createDriver({ ...host, ...ports });
  return {
    ...{ ...host, clouds, driver, config: () => config },
    async connect(id: CloudId) {
      await driver.cloudConnect(id, CLIENT);
      // Connecting also starts a run that `cloudConnect` does not wait for. Without this, a test
      // could change files in the middle of it.
      await vi.waitUntil(() => !driver.syncing(), 20_000);
    },
    write(path: string, text: string) {
      mkdirSync(dirname(inLibrary(path)), { recursive: true });
      writeFileSync(inLibrary(path), text);
    },
    read: (path: string) => readFileSync(inLibrary(path), 'utf8'),
    remove: (path: string) => rmSync(inLibrary(path)),
  };
}

/**
 * Gives a drive that already holds the first device's set and three cards. The remote is the
 * cached object for this client and folder, so a test that calls it directly shares its token with
 * the driver.
 */
async function connected(id: CloudId) {
  const drive = fakeDrive(id);
  const one = device(drive);
  one.write('读书/.set.json', '{"name":"读书"}');
  for (const name of ['甲 #1', 'B', 'C']) one.write(`读书/Cards/${name}.md`, `${name}\n\n二\n\n三\n`);
  await one.connect(id);
  return { drive, one, remote: await one.clouds.remote(id, 'lumivane') };
}

describe.each<CloudId>(['dropbox', 'gdrive', 'onedrive'])('%s', (id) => {
  it('carries edits and deletions between two devices, and notices them', async () => {
    const { drive, one, remote } = await connected(id);
    expect(drive.folders()).toEqual(['/lumivane', '/lumivane/.sync', '/lumivane/读书', '/lumivane/读书/Cards']);
    const two = device(drive);
    await two.connect(id);
    await one.driver.syncNow();
    drive.write('/elsewhere/other.txt', '');
    // The file written just above lies outside the application's folder, so it must not count as a
    // change.
    if (id === 'onedrive') expect(await remote.waitChange(0.05, { aborted: false })).toBe(false);

    two.write('读书/Cards/甲 #1.md', '甲 #1\n\n二\n\n三，改过\n');
    two.remove('读书/Cards/B.md');
    await two.driver.syncNow();
    // One device's upload has to wake a remote that belongs to the other.
    expect(await remote.waitChange(1, { aborted: false })).toBe(true);
    // Both devices now differ from the agreed text of this card: one has a new first paragraph,
    // the other a new third. The merged file below must hold both, 乙 and 三，改过, with 二 untouched
    // between them.
    one.write('读书/Cards/甲 #1.md', '乙\n\n二\n\n三\n');
    await one.driver.syncNow();
    expect(drive.files()).toEqual({
      '/elsewhere/other.txt': '',
      '/lumivane/.sync/rules-1': '1\n',
      '/lumivane/读书/.set.json': '{"name":"读书"}',
      '/lumivane/读书/Cards/甲 #1.md': '乙\n\n二\n\n三，改过\n',
      '/lumivane/读书/Cards/C.md': 'C\n\n二\n\n三\n',
    });
    expect(() => one.read('读书/Cards/B.md')).toThrow('ENOENT');
    await one.driver.syncNow();
    // After its own run the device has seen everything, including what it wrote itself, so nothing
    // is left to report.
    expect(await remote.waitChange(0.05, { aborted: false })).toBe(false);
  });

  it('replaces and deletes only the version that it has listed, also when streaming', async () => {
    const { drive, remote } = await connected(id);
    const path = '读书/Cards/B.md';
    // Taken before the drive's copy becomes `theirs`, so every request below that relies on it is
    // out of date and must be refused with 412.
    const listed = (await remote.walk()).get(path)!;
    const stream = (text: string, target: string, expected: typeof listed | null) =>
      remote.putWith(target, (call) => drive.request({ ...call, body: text }), expected, text.length);
    drive.write(`/lumivane/${path}`, 'theirs');
    await expect(remote.put(path, Buffer.from('mine'), listed)).rejects.toMatchObject({ status: 412 });
    // Here `null` means that no file is expected under this name, so an existing one must not be
    // overwritten.
    await expect(stream('mine', path, null)).rejects.toMatchObject({ status: 412 });
    await expect(remote.remove(path, listed)).rejects.toMatchObject({ status: 412 });
    expect(String(await remote.get(path))).toBe('theirs');

    // The inner call creates the file, and the version it returns is what the outer one expects to
    // replace. This shows that a returned version can be used without listing again.
    const written = await stream('second', 'new/film', (await stream('first', 'new/film', null))!);
    expect((await remote.walk()).get('new/film')).toEqual(written);
    expect(drive.files()['/lumivane/new/film']).toBe('second');
  });

  it('deletes nothing for a listing that breaks off, and refills a folder that went to the trash', async () => {
    const { drive, one } = await connected(id);
    const before = drive.files();
    for (const [status, error] of [
      [200, /列表失败|出错/],
      [429, /请求太频繁/],
      [502, /暂时出错（502）/],
    ] as const) {
      // Matches the addresses of follow-up pages in the three services, so the first page still
      // arrives and the listing breaks off after it. Files missing from such a partial list must
      // not be taken for deleted. The first case answers 200 with an empty object, which has to
      // fail as well.
      drive.intercept = ({ url }) => (/continue|pageToken=2|from=2/.test(url) ? [status, {}] : undefined);
      await expect(one.driver.syncNow()).rejects.toThrow(error);
    }
    drive.intercept = () => undefined;
    drive.trash('/lumivane');
    // As from a window that still shows an earlier question.
    await expect(one.driver.syncNow({ resolve: 'delete' })).rejects.toThrow('太多了');
    // Uploads the library again, and the comparison with `before` shows that nothing is lost or
    // added on the way.
    await one.driver.syncNow({ resolve: 'restore' });
    expect(drive.files()).toEqual(before);
  });

  it('renews a refused token once for all requests, keeps the new grant, and flags one that has ended', async () => {
    const { drive, one, remote } = await connected(id);
    // Makes the drive refuse the token from the sign-in, so all three parallel requests are turned
    // away and need a new one. The first form was the sign-in's own; after it there may be just
    // one renewal, because a second would send a refresh token that is already used up.
    drive.validFrom = 2;
    await Promise.all([remote.account(), remote.account(), remote.account()]);
    expect(drive.forms.slice(1)).toMatchObject([{ grant_type: 'refresh_token', refresh_token: 'refresh1' }]);
    expect(await one.secrets.readSecret(tokenFile(id))).toBe('refresh2');
    // The rotated token went into the cache as well as the file. Had it reached the file alone,
    // the two would differ and a new remote would be built.
    expect(await one.clouds.remote(id, 'lumivane')).toBe(remote);

    // From here renewing does not help either, and the cloud must be marked as expired.
    drive.validFrom = 99;
    await expect(one.driver.syncNow()).rejects.toThrow('授权失效了');
    expect((await one.driver.status()).clouds[id]).toMatchObject({ expired: true });
    await one.driver.disconnect();
    // The old remote can still be called after the disconnect. Whether or not this request
    // succeeds, it must not write the token file again.
    await remote.account().catch(() => {});
    await expect(one.secrets.readSecret(tokenFile(id))).rejects.toThrow('ENOENT');
  });
});

// The second name is é as a letter and a separate accent, while the drive's copy uses the single
// composed character. Both spellings have to lead to the same folder.
it.each(['读书', 'é'.normalize('NFD')])('keeps a file in %s that Google Drive does not list yet', async (set) => {
  const { drive, one } = await connected('gdrive');
  one.write(`${set}/here.md`, 'here');
  drive.write(`/lumivane/${set.normalize('NFC')}/there.md`, 'there');
  await one.driver.syncNow();
  // Files written after this moment are missing from the drive's listing. The first run uploads
  // `new.md`, and the next one does not find it listed, which must not be read as a deletion. That
  // run may fail, but the local file has to stay.
  drive.listedUpTo = drive.clock();
  one.write(`${set}/new.md`, 'new');
  await one.driver.syncNow();
  await one.driver.syncNow().catch(() => {});
  expect(one.read(`${set}/new.md`)).toBe('new');
});

it('gets no file again that Google Drive counts as a new version by itself', async () => {
  const { drive, one } = await connected('gdrive');
  drive.write('/lumivane/读书/Cards/B.md', one.read('读书/Cards/B.md'));
  const get = vi.fn();
  // `get` returns undefined, so a download is counted and then goes through as usual.
  drive.intercept = ({ url }) => (url.endsWith('alt=media') ? get() : undefined);
  await one.driver.syncNow();
  expect(get).not.toHaveBeenCalled();
});

it('keeps both versions of a file that two devices began at the same moment on Google Drive', async () => {
  const { drive, one } = await connected('gdrive');
  // B now exists twice with different text, C twice with the same. Only B needs a conflict copy:
  // `theirs` takes the name, and the device's own text moves to `.conflicts`, both on the drive
  // and in the library.
  drive.double('/lumivane/读书/Cards/B.md', 'theirs');
  drive.double('/lumivane/读书/Cards/C.md', one.read('读书/Cards/C.md'));
  // The second run checks that the settled state is stable and makes no further copies.
  for (const _ of [1, 2]) await one.driver.syncNow();
  expect(one.read('读书/Cards/B.md')).toBe('theirs');
  const [copy, ...others] = Object.entries(drive.files()).filter(([path]) => path.includes('.conflicts'));
  expect([copy![1], others]).toEqual(['B\n\n二\n\n三\n', []]);
  expect(one.read(copy![0].replace('/lumivane/', ''))).toBe(copy![1]);
  drive.trash('/lumivane/读书/Cards/C.md');
  await one.driver.syncNow();
  expect(() => one.read('读书/Cards/C.md')).toThrow('ENOENT');
});

it('carries deletions where devices have made two folders of one name on Google Drive', async () => {
  const { drive, one } = await connected('gdrive');
  // An entry without bytes is a folder to the fake drive, so this turns a new file into a second
  // folder called 读书. The next line puts a file into it, and the deletion of C in the first folder
  // must still arrive.
  const second = Object.assign(drive.write('/lumivane/second', ''), { name: '读书', bytes: undefined });
  drive.write('/lumivane/读书/.set.json', '{"name":"读书"}').parent = second.id;
  drive.trash('/lumivane/读书/Cards/C.md');
  await one.driver.syncNow();
  expect(() => one.read('读书/Cards/C.md')).toThrow('ENOENT');
});

it('carries the deletion of a file whose name an empty folder has got on Google Drive', async () => {
  const { drive, one } = await connected('gdrive');
  drive.trash('/lumivane/读书/Cards/C.md');
  // The name C.md is taken again, but by a folder. It must not pass for the deleted card.
  Object.assign(drive.write('/lumivane/读书/Cards/C.md', ''), { bytes: undefined });
  await one.driver.syncNow();
  expect(() => one.read('读书/Cards/C.md')).toThrow('ENOENT');
});

it('keeps a file beside the document that Google Drive has made from it under its name', async () => {
  const { drive, one } = await connected('gdrive');
  // The document shares the card's name but is no copy of it, so it must neither replace the card
  // nor lead to a conflict.
  drive.double('/lumivane/读书/Cards/B.md', '', 'application/vnd.google-apps.document');
  for (const _ of [1, 2]) await one.driver.syncNow();
  expect(one.read('读书/Cards/B.md')).toBe('B\n\n二\n\n三\n');
  expect(Object.keys(drive.files()).filter((path) => path.includes('.conflicts'))).toEqual([]);
});

it('syncs all else beside a file that Google Drive takes for harmful', async () => {
  const { drive, one } = await connected('gdrive');
  for (const name of ['bad', 'good']) drive.write(`/lumivane/读书/${name}.md`, name);
  const error = { errors: [{ reason: 'cannotDownloadAbusiveFile' }], message: 'harmful' };
  // Writes the same content once more to get hold of the entry's id, which the download address
  // ends with.
  const { id } = drive.write('/lumivane/读书/bad.md', 'bad');
  drive.intercept = ({ url }) => (url.endsWith(`${id}?alt=media`) ? [403, { error }] : undefined);
  // The run reports the refused file by name at its end, yet `good.md` must have come down by
  // then.
  await expect(one.driver.syncNow()).rejects.toThrow(`（403）：${inText('读书/bad.md')}`);
  expect(one.read('读书/good.md')).toBe('good');
});

it('sends nothing in a run that is stopped before it has begun', async () => {
  const { drive, one } = await connected('dropbox');
  const before = drive.files();
  one.write('读书/Cards/D.md', 'D');
  const run = one.driver.syncNow();
  // Comes in the same tick as `syncNow`, with no await between them, so the run is stopped before
  // it can send D.md.
  one.driver.cancel();
  await expect(run).rejects.toThrow('同步停下了');
  expect(drive.files()).toEqual(before);
});

describe('signing in', () => {
  it('waits through strangers and old redirects, proves the verifier, and stores no secret in the settings', async () => {
    const drive = fakeDrive('gdrive');
    const seen: unknown[] = [];
    let challenge: string | null = null;
    const one = device(drive, async (address) => {
      challenge = address.searchParams.get('code_challenge');
      seen.push((await fetch(`http://127.0.0.1:${CLOUD_PORT}/favicon.ico`)).status);
      // The `state` is wrong, so this request gets the failure page but does not end the sign-in;
      // `connecting` is still true right after it.
      seen.push(await (await returnTo(address, 'code=forged&state=old')).text());
      seen.push((await one.driver.status()).clouds.gdrive.connecting);
      await consent(address);
    });
    await one.connect('gdrive');
    expect(seen).toEqual([404, expect.stringContaining('没有完成授权'), true]);
    expect(drive.forms).toMatchObject([{ code: 'granted', client_id: 'app', client_secret: 'hush' }]);
    // The challenge sent with the browser address must be the SHA-256 of the verifier that the
    // token request reveals later, in base64url.
    expect(hash('sha256', drive.forms[0]!.code_verifier!, 'base64url')).toBe(challenge);
    expect(await one.driver.status()).toMatchObject({ provider: 'gdrive', clouds: { gdrive: { connected: true } } });
    expect(JSON.stringify(one.config())).not.toMatch(/hush|refresh1/);
  });

  // In turn: a reply whose code means an ended authorization, a description that is shown only up
  // to its trace details, and a successful reply that lacks a refresh token. In each case `webdav`
  // has to remain the provider.
  it.each([
    [400, { error: 'invalid_request', error_description: 'AADSTS700082: inactive' }, 'OneDrive 授权失效了'],
    [400, { error_description: 'Wrong client.  Trace ID: 7\r\nmore' }, /OneDrive 登录失败：Wrong client\.$/],
    [200, { access_token: '1' }, '没有给长期授权'],
  ])('fails for the token reply %i %j, and leaves the provider', async (status, body, error) => {
    const drive = fakeDrive('onedrive');
    drive.intercept = () => [status, body];
    const one = device(drive);
    await expect(one.connect('onedrive')).rejects.toThrow(error);
    expect(one.settings.read().provider).toBe('webdav');
  });

  it('ends with the cloud’s error shown as text, by cancelling, or for a port in use', async () => {
    const drive = fakeDrive('dropbox');
    const page = Promise.withResolvers<string>();
    // The page's text is handed out through a promise because `connect` rejects without it. The
    // cloud's error appears unchanged in the message but must be escaped in the page.
    const refused = device(drive, async (address) =>
      page.resolve((await returnTo(address, `error=<b>no&state=${address.searchParams.get('state')}`)).text()),
    );
    await expect(refused.connect('dropbox')).rejects.toThrow('<b>no');
    expect(await page.promise).not.toContain('<b>');

    // The callback may refer to `cancelled` because it first runs during `connect`, when the
    // constant has its value.
    const cancelled = device(drive, async () => cancelled.driver.cancelLogin());
    await expect(cancelled.connect('dropbox')).rejects.toThrow('已取消');

    await using other = createServer().listen(CLOUD_PORT);
    // The port has to be taken for certain before the sign-in tries to listen on it.
    await once(other, 'listening');
    await expect(device(drive).connect('dropbox')).rejects.toThrow(`端口 ${CLOUD_PORT} 被占用了`);
  });
});

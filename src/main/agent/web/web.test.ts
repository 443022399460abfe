/*
 * Has readPage fetch from HTTP servers on the loopback address, each on a free port and closed
 * when its test finishes. The tests cover how text is decoded, where reading stops, and when the
 * judge is asked. An address already written as private reaches its server unjudged, so the first
 * two tests can pass a judge that refuses.
 */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { gzipSync } from 'node:zlib';
import iconv from 'iconv-lite';
import { expect, it, onTestFinished, vi } from 'vitest';
import { readPage } from './index.ts';

async function serve(listener: RequestListener): Promise<number> {
  const server = createServer(listener).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  return (server.address() as AddressInfo).port;
}

/**
 * The rejection of turnsPrivate makes readPage fail, so a read that succeeds with this judge was
 * never judged private.
 */
const refusing = () => ({ redirected: vi.fn(), turnsPrivate: vi.fn().mockRejectedValue(new Error('denied')) });

it.each([
  ['its header', 'text/html; charset=GB18030', ''],
  ['a meta tag', 'text/html', '<meta http-equiv="Content-Type" content="text/html; charset=gb2312">'],
  ['nothing', 'text/html', ''],
])('reads a GB18030 page that says so by %s', async (_, type, meta) => {
  // The last character takes four bytes in GB18030 and is missing from GB2312, so the page that
  // declares gb2312 passes only when decoded with the larger set.
  const body = gzipSync(iconv.encode(`${meta}<title>标题</title><p>中文𠀀</p>`, 'gb18030'));
  const port = await serve((_, reply) =>
    reply.writeHead(200, { 'content-type': type, 'content-encoding': 'gzip' }).end(body),
  );
  expect(await readPage(`http://127.0.0.1:${port}/`, refusing())).toMatch(/^# 标题\n.*\n\n中文𠀀$/);
});

it('stops reading an endless page, and hangs up', async () => {
  const { promise: closed, resolve } = Promise.withResolvers();
  const port = await serve((_, reply) => {
    // Without a null pushed, the stream has no end, and the reader must stop by itself.
    const endless = new Readable({ read: () => void endless.push('<p>没完没了。</p>'.repeat(999)) });
    // The reply closes once readPage drops the connection; if it did not, the wait for `closed`
    // would run into the test's timeout.
    endless.pipe(reply.on('close', resolve));
  });
  expect(await readPage(`http://127.0.0.1:${port}/`, refusing())).toMatch(/没完没了。.*…（太长已截断）$/s);
  await closed;
});

it('has a private address judged before a redirect or a name reaches it', async () => {
  const inside = vi.fn<RequestListener>((_, reply) => reply.end('secret'));
  const target = `http://127.0.0.1:${await serve(inside)}/`;
  // The two servers differ in port and so in origin. That matters because readPage judges an
  // origin once, and the redirect must count as a new one.
  const outside = `http://127.0.0.1:${await serve((_, reply) => reply.writeHead(302, { location: target }).end())}/`;
  const named = target.replace('127.0.0.1', 'public.example');
  const resolve = vi.fn(async () => [{ address: '127.0.0.1', family: 4 }]);

  for (const address of [outside, named]) {
    const judge = refusing();
    await expect(readPage(address, judge, undefined, resolve)).rejects.toThrow('denied');
    expect(judge.turnsPrivate.mock.calls).toEqual([[target, address]]);
  }
  expect(inside).not.toHaveBeenCalled();

  // No resolver knows the name, so only the address that was judged can have been used.
  expect(await readPage(named, { ...refusing(), turnsPrivate: async () => {} }, undefined, resolve)).toContain(
    'secret',
  );
});

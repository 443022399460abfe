import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { WebSocket } from 'ws';
import type { AppWindow } from '../types.ts';
import { acceptSocket, openLine } from './index.ts';

it('keeps messages for a page whose connection broke, but not for its next load', async () => {
  const server = createServer().listen(0, '127.0.0.1');
  server.on('upgrade', (request, stream, head) => acceptSocket(request.url!.slice(1), request, stream, head));
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const line = openLine({ id: 1 } as AppWindow);
  const heard: string[] = [];
  const connect = async (again = '') => {
    const socket = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}/${line.token}${again}`);
    socket.on('message', (data) => heard.push(JSON.parse(String(data))[1]));
    await once(socket, 'open');
    return socket;
  };
  const drop = async (socket: WebSocket) => {
    socket.terminate();
    await new Promise((resolve) => setTimeout(resolve, 50));
  };

  line.send('before');
  const first = await connect();
  await expect.poll(() => heard).toEqual(['before']);
  await drop(first);
  line.send('meanwhile');
  const second = await connect('?again');
  await expect.poll(() => heard).toEqual(['before', 'meanwhile']);
  await drop(second);
  line.send('to nobody');
  await connect();
  line.send('after');
  await expect.poll(() => heard).toEqual(['before', 'meanwhile', 'after']);
  line.close();
});

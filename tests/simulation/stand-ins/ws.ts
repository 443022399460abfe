// A socket request arrives as the socket itself.
export class WebSocketServer {
  clients = [];
  handleUpgrade(_request: unknown, stream: unknown, _head: unknown, accept: (socket: unknown) => void): void {
    accept(stream);
  }
  on(): void {}
  close(): void {}
}
export const WebSocket = { OPEN: 1 };
export default WebSocket;

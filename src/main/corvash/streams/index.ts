// Every shell writes one JSON value per line. Nothing here touches a process.
export { numberOf, recordOf, recordsOf, textOf } from './fields.ts';
export { createLineSplitter, parseLine } from './lines.ts';
export { createRpc, isRpcTimeout, type Notification, type Rpc, RpcError, type ServerRequestHandler } from './rpc.ts';
export { unpackZstd } from './zstd.ts';

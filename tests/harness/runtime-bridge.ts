/*
 * Makes the runtime's page tools global, so that evaluated expressions can use them.
 */
import { connectPage, pathFor, toPageAddress } from '@lumivane/runtime/page';

Object.assign(globalThis, { ipc: connectPage(), pathFor, toPageAddress });

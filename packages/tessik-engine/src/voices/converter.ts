// The program of the process that gives tracks other voices.
import { serveNetworks } from '../networks/index.ts';
import { tasks } from './tasks.ts';

serveNetworks(tasks);

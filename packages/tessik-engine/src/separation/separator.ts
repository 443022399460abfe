// The program of the process that takes sounds apart.
import { serveNetworks } from '../networks/index.ts';
import { tasks } from './tasks.ts';

serveNetworks(tasks);

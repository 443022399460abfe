// The program of the process in which singers of trained networks sing.
import { serveNetworks } from '../../networks/index.ts';
import { tasks } from './tasks.ts';

serveNetworks(tasks);

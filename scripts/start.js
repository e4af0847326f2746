import { join } from 'node:path';
import { runApplication } from './local-service.js';
import { root, setUp } from './set-up.js';

await setUp();
await runApplication(join(root, 'dist/programs'));

import { readdirSync } from 'node:fs';
import { readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import { createSerialQueue } from '@varnok/common/serial-queue';
import { NO_SCRIPTS } from '../pages/app-scheme';
import { notFound } from '../pages/interface-files';
import type { AppLogo } from '../shared/desktop-records';
import { isRecord } from '../shared/values';
import { fetchAppLogo, isAppLogoImage, isLogoSource, LOGO_LIMIT_BYTES, type LogoService } from './logo-image';

/** Logos of connected apps on disk, so that the page has them at once. */
export interface AppLogoCache {
  /** For the page's start attributes. */
  knownIDs(): string[];
  serve(request: Request, id: unknown): Promise<Response>;
  refresh(id: unknown, source: unknown): Promise<'updated' | 'unchanged' | false>;
}

interface Entry extends AppLogo {
  source: string;
  savedAt: number;
}

const MOST_LOGOS = 128;
const FRESH_MS = 24 * 60 * 60 * 1000;
/** The largest logo in Base64, and its description. */
const LARGEST_FILE = 4 * Math.ceil(LOGO_LIMIT_BYTES / 3) + 640;

export function createAppLogoCache(root: string, service: LogoService): AppLogoCache {
  const known = new Set(listIDs(root));
  const refreshes = new Map<string, Promise<'updated' | 'unchanged' | false>>();
  const writes = createSerialQueue();
  const fileOf = (id: string) => join(root, `${id}.json`);

  async function refresh(id: string, source: string): Promise<'updated' | 'unchanged' | false> {
    const entry = await readEntry(fileOf(id), service);
    if (entry?.source === source && Date.now() - entry.savedAt < FRESH_MS) return 'unchanged';
    const logo = await fetchAppLogo(source, service);
    if (!logo) return false;
    await writes.run('save', () => save(id, { ...logo, source, savedAt: Date.now() }));
    return 'updated';
  }

  async function save(id: string, { type, source, savedAt, bytes }: Entry): Promise<void> {
    const data = Buffer.from(bytes).toString('base64');
    await writeFileAtomically(fileOf(id), JSON.stringify({ type, source, savedAt, data }));
    known.add(id);
    if (known.size > MOST_LOGOS) await dropOldest(id);
  }

  async function dropOldest(newest: string): Promise<void> {
    const others = [...known].filter((id) => id !== newest);
    const aged = await Promise.all(
      others.map(async (id) => ({ id, time: (await stat(fileOf(id)).catch(() => undefined))?.mtimeMs ?? 0 })),
    );
    aged.sort((a, b) => a.time - b.time);
    for (const { id } of aged.slice(0, known.size - MOST_LOGOS)) {
      await rm(fileOf(id), { force: true });
      known.delete(id);
    }
  }

  return {
    knownIDs: () => [...known].slice(0, MOST_LOGOS),
    async serve(request, id) {
      const entry = request.method === 'GET' && isLogoID(id) ? await readEntry(fileOf(id), service) : undefined;
      if (!entry) return notFound();
      return new Response(new Uint8Array(entry.bytes), {
        headers: {
          'content-type': entry.type,
          'cache-control': 'no-store',
          'x-content-type-options': 'nosniff',
          'content-security-policy': NO_SCRIPTS,
        },
      });
    },
    async refresh(id, source) {
      if (!isLogoID(id) || !isLogoSource(source, service)) return false;
      const running = refreshes.get(id);
      if (running) return running;
      const next = refresh(id, source)
        .catch(() => false as const)
        .finally(() => refreshes.delete(id));
      refreshes.set(id, next);
      return next;
    },
  };
}

function isLogoID(id: unknown): id is string {
  return typeof id === 'string' && /^[a-z0-9_-]{1,40}$/.test(id);
}

function listIDs(root: string): string[] {
  try {
    const names = readdirSync(root).filter((name) => name.endsWith('.json'));
    return names.map((name) => name.slice(0, -'.json'.length)).filter(isLogoID);
  } catch {
    return [];
  }
}

async function readEntry(file: string, service: LogoService): Promise<Entry | undefined> {
  try {
    if ((await stat(file)).size > LARGEST_FILE) return undefined;
    const value: unknown = JSON.parse(await readFile(file, 'utf8'));
    const { type, source, savedAt, data } = isRecord(value) ? value : {};
    if (typeof type !== 'string' || typeof data !== 'string' || !Number.isFinite(savedAt)) return undefined;
    if (!isLogoSource(source, service)) return undefined;
    const bytes = new Uint8Array(Buffer.from(data, 'base64'));
    return isAppLogoImage(type, bytes) ? { type, bytes, source, savedAt: Number(savedAt) } : undefined;
  } catch {
    return undefined;
  }
}

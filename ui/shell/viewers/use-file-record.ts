import type { ConversionStatus, FileRecord, FileReference } from '@varnok/desktop/shared/service-records';
import { isRecord } from '@varnok/desktop/shared/values';
import { useEffect, useRef, useState } from 'react';
import { RequestError, requestJson } from '../lib/request-json';
import { chatFileUrl, type FilePart } from './file-urls';

/** Shown through a conversion to PDF. */
const CONVERTED = ['docx', 'pptx', 'rtf'];
export const isConverted = (kind: string) => CONVERTED.includes(kind);

const UNAVAILABLE = 'The file is unavailable.';
const POLL_MS = 800;

type FileVersion = NonNullable<FileRecord['history']>[number];

interface FileState {
  record?: FileRecord;
  conversion?: ConversionStatus;
  error?: string;
}

/** What the service knows of a conversation's file, with all versions that it has by now. */
export const requestFileRecord = async (conversation: string, reference: FileReference, signal?: AbortSignal) =>
  readFileRecord(await requestJson(chatFileUrl(conversation, reference), { signal, failure: UNAVAILABLE }));

/** A conversation's file as the service tells it; a document also with the state of its conversion. */
export function useFileRecord(conversation: string, reference: FileReference, loaded: (record: FileRecord) => void) {
  const { id, kind } = reference;
  const [attempt, setAttempt] = useState(0);
  const key = JSON.stringify([conversation, id, kind, attempt]);
  const [state, setState] = useState<FileState & { key: string }>({ key });
  /** Stays while another version loads, so that the list doesn't flicker. */
  const [versions, setVersions] = useState<readonly FileVersion[]>([]);
  const latest = useRef(loaded);
  useEffect(() => {
    latest.current = loaded;
  });

  useEffect(() => {
    const cycle = new AbortController();
    const { signal } = cycle;
    const change = (values: FileState) => {
      if (!signal.aborted) setState((last) => ({ ...(last.key === key ? last : { key }), ...values }));
    };
    const ask = (part: FilePart, method?: string) =>
      requestJson(chatFileUrl(conversation, { id, kind }, part), { signal, method, failure: UNAVAILABLE });

    const load = async () => {
      const record = await requestFileRecord(conversation, { id, kind }, signal);
      if (signal.aborted) return;
      change({ record });
      setVersions(record.history ?? []);
      latest.current(record);
      if (!isConverted(record.kind)) return;
      let status = readConversion(await ask('preview', 'POST'));
      while (status.state === 'queued' || status.state === 'processing') {
        change({ conversion: status });
        await wait(POLL_MS, signal);
        status = readConversion(await ask('status'));
      }
      // A conversion that ended badly without a word must not look as if it went on.
      if (status.state !== 'ready' && !status.error) throw new RequestError(UNAVAILABLE, 500);
      change({ conversion: status });
    };
    load().catch((error: unknown) => change({ error: error instanceof RequestError ? error.message : UNAVAILABLE }));
    return () => cycle.abort();
  }, [conversation, id, kind, key]);

  const current: FileState = state.key === key ? state : {};
  return {
    ...current,
    versions,
    /** A viewer could not show the file. */
    fail: (error: string) => setState({ ...current, key, error }),
    retry: () => setAttempt((last) => last + 1),
  };
}

function wait(time: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(resolve, time);
    signal.addEventListener('abort', () => {
      clearTimeout(timer);
      reject(signal.reason);
    });
  });
}

const text = (value: unknown) => (typeof value === 'string' ? value : '');

function readFileRecord(value: unknown): FileRecord {
  const { id, name, mime, kind, history } = isRecord(value) ? value : {};
  if (typeof id !== 'string') throw new RequestError(UNAVAILABLE, 500);
  const versions = (Array.isArray(history) ? history : []).flatMap((version: unknown): FileVersion[] => {
    if (!isRecord(version) || typeof version.id !== 'string' || !isRecord(version.reference)) return [];
    const reference = { id: text(version.reference.id), kind: text(version.reference.kind) };
    return [{ id: version.id, kind: text(version.kind), reference }];
  });
  return {
    id,
    name: text(name),
    mime: text(mime),
    kind: text(kind),
    history: versions.length > 0 ? versions : undefined,
  };
}

function readConversion(value: unknown): ConversionStatus {
  const { state, error } = isRecord(value) ? value : {};
  const known = (['queued', 'processing', 'ready'] as const).find((name) => name === state);
  return { state: known ?? 'failed', error: typeof error === 'string' ? error : undefined };
}

/*
 * Keeps the pictures and documents of a draft from paste, drop or window event until the message
 * is sent. An inline picture lives in two places: its data in `pictures`, its position as a token
 * among the editor's blocks. It counts as attached only while the token is there. A send goes
 * through take and detach, then consume on success or reattach on failure. Pictures are written to
 * storage under the draft key, but not before the stored ones have been read.
 */
import type { RestoreDraft, SentImage } from '@varnok/desktop/shared/code-records';
import { desktop, failure, folderName } from '@varnok/shell/bridge';
import { pastedFiles } from '@varnok/shell/composer/pasted-files';
import { useNewest, useNewestState } from '@varnok/shell/lib/newest';
import { onWindowEvent } from '@varnok/shell/lib/window-events';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { type ImageMarks, isValidImageMarks } from '../../images/marks-record';
import { readMessageImage } from '../../records/sent-images';
import { canvasSelectionBlocks } from '../value/canvas-blocks';
import { nameText } from '../value/composer-tokens';
import type { DraftDocument, TokenBlock } from '../value/composer-value';
import { imageMentionId } from '../value/sent-blocks';
import {
  type DraftImage,
  isInlineImageType,
  MAX_INLINE_IMAGE_BYTES,
  readDraftImages,
  writeDraftImages,
  writeDraftMarks,
} from './image-drafts';

const MAX_DRAFT_IMAGES = 8;

/** Characters. A longer text would make every key press slow, so it becomes a file that the agent opens. */
const MAX_PASTED_TEXT = 100_000;

/** What leaves a draft with a message, and comes back when the message fails. */
export interface TakenAttachments {
  images: DraftImage[];
  /** Those without a token; the others travel in the text. */
  documents: DraftDocument[];
}

interface AttachmentOwner {
  draftKey: string;
  notify: (text: string) => void;
  /** Blocks of the draft; a new list only when a block came or went. */
  blocks: readonly TokenBlock[];
  insert: (blocks: readonly TokenBlock[]) => void;
}

/** The pictures and documents of one draft, kept across reloads. */
export function useComposerAttachments({ draftKey, notify, blocks, insert }: AttachmentOwner) {
  // Also holds inline pictures whose token was deleted. `images` below is the list that counts.
  const [pictures, setPictures, newestPictures] = useNewestState<readonly DraftImage[]>([]);
  // Filled by restore and reattach alone; a newly added document becomes a token in the text
  // instead.
  const [standalone, setStandalone, newestStandalone] = useNewestState<readonly DraftDocument[]>([]);
  /** Of a message that is not settled: they stay stored, in front of what is attached meanwhile. */
  const [onTheirWay, setOnTheirWay] = useState<readonly DraftImage[]>([]);
  // Set once the read has ended, well or badly. Saving waits for it, since the empty list of the
  // first render would otherwise overwrite what is stored.
  const [loaded, setLoaded] = useState(false);
  // Gives the long-lived callbacks the latest notify, blocks and insert, so they need not be
  // rebuilt when one of these changes.
  const owner = useNewest({ notify, blocks, insert });
  const mounted = useRef(false);
  // Set by restore, so that a read which ends later doesn't mix stored pictures into the restored
  // draft.
  const restored = useRef(false);
  /** Attached since the last render, so their tokens are not among the blocks yet. */
  const arriving = useRef(new Set<string>());

  const images = useMemo(() => shownImages(pictures, blocks), [pictures, blocks]);
  const documents = useMemo(() => [...standalone, ...tokenDocuments(blocks)], [standalone, blocks]);

  // From the next block list on, the tokens alone decide again which inline pictures are shown.
  useEffect(() => arriving.current.clear(), [blocks]);

  // An object URL keeps its file in memory until it is revoked, so the pictures still in the list
  // are released on unmount. `add` reads `mounted` after its wait.
  useEffect(() => {
    mounted.current = true;
    return () => {
      mounted.current = false;
      newestPictures().forEach(release);
    };
  }, [newestPictures]);

  const stored = useMemo(() => [...onTheirWay, ...images], [onTheirWay, images]);
  const setSaved = useSavedImages(draftKey, stored, loaded, notify);

  useEffect(() => {
    // Turns false when the key changes or the component goes, so a late answer for another draft
    // is dropped.
    let live = true;
    readDraftImages(draftKey)
      .then((found) => {
        if (!live) return;
        // Tells the saving effect what storage holds. If the same pictures are then shown in the
        // same order, nothing is written back.
        setSaved(found);
        if (restored.current) return;
        const present = newestPictures();
        // What was attached during the read keeps its place, and stored pictures fill the rest in
        // front of it. With 3 present and 7 stored, the first 5 of the stored ones come in.
        setPictures([...found.slice(0, Math.max(0, MAX_DRAFT_IMAGES - present.length)), ...present]);
      })
      .catch(() => undefined)
      .finally(() => live && setLoaded(true));
    return () => {
      live = false;
    };
  }, [draftKey, newestPictures, setPictures, setSaved]);

  // Checks the number of pictures twice, before and after the files are read, because the draft
  // can change during the wait. Documents have no limit here, only a check for duplicates.
  const add = useCallback(
    async (files: readonly File[]) => {
      // Counts the arriving ids too: a second `add` before the next render would otherwise miss
      // the pictures of the first.
      const free = () => {
        const shown = shownImages(newestPictures(), owner().blocks, arriving.current);
        return Math.max(0, MAX_DRAFT_IMAGES - shown.length);
      };
      // Judged before anything is read: a folder of photos must not fill the memory.
      const tooMany = new Set(files.filter(isPicture).slice(free()));
      // The result keeps the order of the files. A file that can't be read yields undefined and
      // its own notice, so it doesn't take the others down with it.
      const made = await Promise.all(
        files.filter((file) => !tooMany.has(file)).map((file) => attachmentOf(file, owner().notify)),
      );
      const arrived = made.filter((item) => item !== undefined);
      const arrivedImages = arrived.filter((item) => 'data' in item);
      // The cleanup on unmount has already run and can't know these new object URLs, so they are
      // released here.
      if (!mounted.current) {
        arrivedImages.forEach(release);
        return;
      }

      // With 6 pictures shown, two pastes of 2 pictures each can both pass the first check. The
      // one that finishes first takes the last 2 places; the other finds 0 free and both its
      // pictures are refused.
      const accepted = arrivedImages.slice(0, free());
      const refused = arrivedImages.slice(accepted.length);
      refused.forEach(release);
      // Starts with the documents already attached and grows in the loop below, so a file that
      // comes twice in one drop gets one token.
      const paths = new Set([...newestStandalone(), ...tokenDocuments(owner().blocks)].map(pathKey));
      const tokens = arrived.flatMap((item): TokenBlock[] => {
        if ('data' in item) {
          return accepted.includes(item) ? [{ kind: 'attachment-image', id: item.id, name: item.name }] : [];
        }
        if (paths.has(pathKey(item))) return [];
        paths.add(pathKey(item));
        return [{ kind: 'attachment-file', file: item }];
      });
      // Marked and stored before the tokens go in: the blocks don't name these pictures yet, and a
      // token should find its picture there.
      for (const { id } of accepted) arriving.current.add(id);
      setPictures([...newestPictures(), ...accepted]);
      if (tokens.length > 0) owner().insert(tokens);

      // Both checks count into one notice. Ten pictures dropped on an empty draft leave 2 out
      // before reading.
      const leftOut = tooMany.size + refused.length;
      if (leftOut > 0) owner().notify(leftOutNotice(leftOut));
    },
    [owner, newestPictures, newestStandalone, setPictures],
  );

  useEffect(() => {
    // Other parts of the window attach through events. A file without a path or with one already
    // attached is ignored.
    const stopFiles = onWindowEvent('varnok:attach-file', (file) => {
      const present = [...newestStandalone(), ...tokenDocuments(owner().blocks)].map(pathKey);
      if (file.path && !present.includes(pathKey(file))) owner().insert([{ kind: 'attachment-file', file }]);
    });
    const stopCanvases = onWindowEvent('varnok:attach-canvas', (selection) => {
      if (selection.canvasId) owner().insert(canvasSelectionBlocks(selection));
    });
    return () => {
      stopFiles();
      stopCanvases();
    };
  }, [owner, newestStandalone]);

  return useMemo(() => {
    // The default must be prevented while the event is still being handled, so this comes before
    // the asynchronous `add`. An event without files is left alone, for example for a plain text
    // paste.
    const takeFiles = (event: { preventDefault(): void }, files: readonly File[]) => {
      if (files.length === 0) return;
      event.preventDefault();
      void add(files);
    };
    // Compares objects, not ids, so `taken` has to hold the very objects that take handed out.
    const detach = (taken: TakenAttachments) => {
      setPictures(newestPictures().filter((image) => !taken.images.includes(image)));
      setStandalone(newestStandalone().filter((document) => !taken.documents.includes(document)));
    };
    return {
      images,
      documents,
      add,
      paste: (event: ClipboardEvent) => {
        // Files win over text: when they were taken, the event is already prevented and the text
        // is dropped. Text of up to 100,000 characters is left to the normal paste.
        const text = event.clipboardData?.getData('text/plain') ?? '';
        takeFiles(event, pastedFiles(event.clipboardData));
        if (event.defaultPrevented || text.length <= MAX_PASTED_TEXT) return;
        event.preventDefault();
        void add([new File([text], 'Pasted text.txt', { type: 'text/plain' })]);
      },
      drop: (event: { preventDefault(): void; dataTransfer: DataTransfer | null }) =>
        takeFiles(event, Array.from(event.dataTransfer?.files ?? [])),
      // The address is released before the picture leaves the list, as it can't be found from here
      // afterwards.
      remove(id: string) {
        newestPictures()
          .filter((image) => image.id === id)
          .forEach(release);
        setPictures(newestPictures().filter((image) => image.id !== id));
      },
      removeDocument: (document: DraftDocument) =>
        setStandalone(newestStandalone().filter((other) => other !== document)),
      // Puts a copy in place of the picture. The new object is what makes the saving effect see a
      // change.
      mark: (id: string, marks: ImageMarks | undefined) =>
        setPictures(newestPictures().map((image) => (image.id === id ? { ...image, marks } : image))),
      // Only reads. Pictures whose token was deleted stay behind and don't travel with the
      // message.
      take: (): TakenAttachments => ({
        images: shownImages(newestPictures(), owner().blocks),
        documents: [...newestStandalone()],
      }),
      /** At the start of a send. */
      detach(taken: TakenAttachments) {
        // Set in the same step as the removal, so the pictures move from one part of the stored
        // list to the other and a reload during the send still finds them.
        setOnTheirWay(taken.images);
        // This is the helper above, not a call to itself: a method written this way doesn't bind
        // its own name.
        detach(taken);
      },
      /** After a failed send, in front of what came meanwhile. */
      reattach(taken: TakenAttachments) {
        // A document attached again during the send stays where it is, and its taken twin with the
        // same path is left out.
        const present = newestStandalone();
        const paths = new Set(present.map(pathKey));
        setOnTheirWay([]);
        setPictures([...taken.images, ...newestPictures()]);
        setStandalone([...taken.documents.filter((document) => !paths.has(pathKey(document))), ...present]);
      },
      /** After a successful send. */
      consume(taken: TakenAttachments) {
        // Released only now, because a failed send would have needed the addresses again.
        taken.images.forEach(release);
        setOnTheirWay([]);
        detach(taken);
      },
      /** What a sent message carried, put back by an undo, a rewind or a fork. */
      restore(draft: RestoreDraft) {
        restored.current = true;
        const back = (draft.images ?? []).flatMap(restoredImage);
        // An undo in the text brings tokens back, and they need their pictures.
        const isKept = ({ id, inline }: DraftImage) => inline && !back.some((image) => image.id === id);
        const present = newestPictures();
        // What neither stays nor comes back gives up its address. A present picture with the id of
        // a restored one gives way to it.
        present.filter((image) => !isKept(image)).forEach(release);
        setPictures([...back, ...present.filter(isKept)]);
        if (draft.images?.some(hasLostMarks)) owner().notify("The marks on a picture can't be read and were left out.");
        // A document with a mention is left out, as this list is for those without a token.
        setStandalone(
          (draft.attached ?? [])
            .filter(({ mention }) => !mention)
            .map(({ path, name, size }) => ({ path, name, size })),
        );
      },
    };
  }, [images, documents, add, owner, newestPictures, newestStandalone, setPictures, setStandalone]);
}

export type ComposerAttachments = ReturnType<typeof useComposerAttachments>;

/**
 * Stores the shown pictures whenever they change; a failure is told once and tried again at the next change.
 * Answers the function that takes what is stored already.
 */
function useSavedImages(key: string, images: readonly DraftImage[], ready: boolean, notify: (text: string) => void) {
  // What storage is taken to hold. After a failed write it is undefined, which equals no list, so
  // the next run writes again, even an empty one.
  const saved = useRef<readonly DraftImage[] | undefined>([]);
  const reported = useRef(false);
  useEffect(() => {
    const last = saved.current;
    // Compares object by object and in order: a new array around the same pictures is no change,
    // but another order is.
    if (!ready || (last?.length === images.length && images.every((image, at) => image === last[at]))) return;
    // Noted before the write ends, so a render in between doesn't start the same write twice.
    saved.current = images;
    // True when only marks differ. With three pictures and a new mark on the second, length, ids
    // and data are equal, so just the marks are written. After a failure there is no last list,
    // and the pictures are written whole.
    const isMarking = last?.length === images.length && images.every((image, at) => isSamePicture(image, last[at]));
    const write = isMarking ? writeDraftMarks : writeDraftImages;
    write(key, images).catch(() => {
      saved.current = undefined;
      // No notice when there was nothing left to keep, and no second one after the first.
      if (images.length === 0 || reported.current) return;
      reported.current = true;
      notify('Could not save these draft images for reopening.');
    });
  }, [key, images, ready, notify]);
  // Must stay the same function across renders, because the loading effect depends on it and would
  // read storage again.
  return useCallback((stored: readonly DraftImage[]) => {
    saved.current = stored;
  }, []);
}

/** Whatever is marked on it. */
function isSamePicture(one: DraftImage, other: DraftImage | undefined): boolean {
  return one.id === other?.id && one.data === other.data && one.name === other.name && one.inline === other.inline;
}

function shownImages(
  pictures: readonly DraftImage[],
  blocks: readonly TokenBlock[],
  arriving?: ReadonlySet<string>,
): DraftImage[] {
  // A picture that is not inline needs no token and is shown in any case.
  const named = new Set(blocks.flatMap((block) => (block.kind === 'attachment-image' ? [block.id] : [])));
  return pictures.filter(({ id, inline }) => !inline || named.has(id) || arriving?.has(id));
}

function tokenDocuments(blocks: readonly TokenBlock[]): DraftDocument[] {
  return blocks.flatMap((block) => (block.kind === 'attachment-file' ? [block.file] : []));
}

/**
 * Makes `C:\Docs\A.txt` and `c:\docs\a.txt` the same document.
 */
function pathKey({ path }: { path: string }): string {
  return path.toLowerCase();
}

function leftOutNotice(count: number): string {
  const left = count === 1 ? '1 image was' : `${count} images were`;
  return `Attach up to ${MAX_DRAFT_IMAGES} images per message. ${left} left out.`;
}

/**
 * A picture of another type or over the size limit is attached as a document and doesn't count
 * towards the eight.
 */
function isPicture(file: File): boolean {
  return isInlineImageType(file.type) && file.size <= MAX_INLINE_IMAGE_BYTES;
}

async function attachmentOf(
  file: File,
  notify: (text: string) => void,
): Promise<DraftImage | DraftDocument | undefined> {
  try {
    // The await belongs inside the try: a promise returned as it is would reject past the catch.
    return isPicture(file) ? await imageOf(file) : await documentOf(file);
  } catch (error) {
    notify(`Couldn't attach ${file.name || 'the file'}. ${failure(error)}`);
    return undefined;
  }
}

async function imageOf(file: File): Promise<DraftImage | undefined> {
  if (!isInlineImageType(file.type)) return undefined;
  return {
    id: crypto.randomUUID(),
    mime: file.type,
    data: await base64Of(file),
    name: nameText(file.name) || 'image',
    url: URL.createObjectURL(file),
    inline: true,
  };
}

function base64Of(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    // Cuts the head off the data URL, up to and including the first comma:
    // `data:image/png;base64,AAAA` becomes `AAAA`.
    reader.onload = () => resolve(typeof reader.result === 'string' ? reader.result.replace(/^[^,]*,/, '') : '');
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

/**
 * A file without a path on disk, such as the one made from pasted text, is saved first, as a
 * document is known by its path. Only this case reads the content into memory.
 */
async function documentOf(file: File): Promise<DraftDocument> {
  const { files } = desktop;
  const path =
    (await files.pathOf(file)) ||
    (await files.save(file.name || 'attachment', new Uint8Array(await file.arrayBuffer())));
  await files.grant(path);
  return { path, name: nameText(file.name || folderName(path)) || 'file', size: file.size };
}

/**
 * Restored pictures carry a `data:` address, which holds nothing to give back.
 */
function release({ url }: DraftImage) {
  if (url.startsWith('blob:')) URL.revokeObjectURL(url);
}

/**
 * Answers a list of one or none, so that flatMap drops what can't be read. With a mention, the id
 * comes from it and not from chance, so the picture matches the token in the text.
 */
function restoredImage({ mime, data, name, marks, mention }: SentImage): DraftImage[] {
  const read = readMessageImage({ mime, data, name }, true);
  if (!read || !isInlineImageType(mime)) return [];
  // Marks recorded beside the picture win over those read from it, unless they are invalid.
  const ownMarks = isValidImageMarks(marks) ? marks : read.marks;
  return [
    {
      id: mention ? imageMentionId(mention) : (ownMarks?.id ?? crypto.randomUUID()),
      mime,
      data,
      name: nameText(mention?.text || read.name || '') || 'image',
      inline: mention !== undefined,
      ...(ownMarks && { marks: ownMarks }),
      url: `data:${mime};base64,${data}`,
    },
  ];
}

/**
 * If marks are recorded, their validity alone decides; the picture is read only when there are
 * none.
 */
function hasLostMarks({ mime, data, name, marks }: SentImage): boolean {
  if (marks !== undefined) return !isValidImageMarks(marks);
  return readMessageImage({ mime, data, name }, true)?.hasLostMarks === true;
}

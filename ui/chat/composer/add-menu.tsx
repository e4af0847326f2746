import { Icon, type IconName } from '@varnok/shell/kit/icon';
import { isLetter } from '@varnok/shell/lib/is-letter';
import { stepFocus } from '@varnok/shell/lib/step-focus';
import { useOutsidePress } from '@varnok/shell/lib/use-outside-press';
import { type KeyboardEvent, useEffect, useRef } from 'react';
import { type CreationPart, isCreation, newCreation } from '../conversation/creation-options';
import { isImage } from '../conversation/model-fit';
import { mostAttachments } from '../conversation/uploads';
import type { ChatComposerProps } from './chat-composer';
import './add-menu.css';

interface AddMenuItem {
  label: string;
  icon: IconName;
  disabled: boolean;
  tooltip?: string | undefined;
  run: () => void;
}

interface AddMenuProps {
  isOpen: boolean;
  setOpen: (isOpen: boolean) => void;
  disabled: boolean;
  items: readonly AddMenuItem[];
  /** A letter was typed over the open menu; the caret may still go where it belongs. */
  typeOn: () => void;
}

/** What a message can take along. */
export function AddMenu({ isOpen, setOpen, disabled, items, typeOn }: AddMenuProps) {
  const control = useRef<HTMLSpanElement>(null);
  const menu = useRef<HTMLDivElement>(null);
  useOutsidePress(control, isOpen, () => setOpen(false));
  useEffect(() => {
    if (isOpen) menu.current?.querySelector<HTMLElement>('.row:enabled')?.focus();
  }, [isOpen]);

  const keys = (event: KeyboardEvent) => {
    const rows = [...(menu.current?.querySelectorAll<HTMLElement>('.row:enabled') ?? [])];
    if (stepFocus(rows, event.key)) event.preventDefault();
    else if (isLetter(event)) typeOn();
  };
  return (
    <span ref={control} className="add-control">
      <button
        type="button"
        className="icon-button"
        aria-label="Open add menu"
        data-tooltip="Add files and tools"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        disabled={disabled}
        onClick={() => setOpen(!isOpen)}
      >
        <Icon name="plus" />
      </button>
      {isOpen && (
        <div ref={menu} className="menu add-menu" role="menu" aria-label="Add to message" onKeyDown={keys}>
          {items.map((item) => (
            <span key={item.label} data-tooltip={item.tooltip}>
              <button
                type="button"
                className="row"
                role="menuitem"
                disabled={item.disabled}
                onClick={() => {
                  setOpen(false);
                  item.run();
                }}
              >
                <Icon name={item.icon} />
                <span className="cut">{item.label}</span>
              </button>
            </span>
          ))}
        </div>
      )}
    </span>
  );
}

interface AddActions {
  /** Opens the file chooser. */
  pick: () => void;
  create: (part: CreationPart) => void;
}

type Offers = Pick<ChatComposerProps, 'files' | 'parts' | 'models' | 'settings' | 'imageAvailable' | 'videoAvailable'>;

/** What the message as it is can still take. */
export function addItems(offers: Offers, { pick, create }: AddActions): AddMenuItem[] {
  const { files, parts, models, settings, imageAvailable, videoAvailable } = offers;
  const hasCreation = parts.some(isCreation);
  const lacksTools = settings.model !== 'auto' && !models.find(({ id }) => id === settings.model)?.tools;
  const request = (type: CreationPart['type']) => () =>
    create(
      newCreation(
        type,
        files.filter(isImage).map(({ id }) => id),
      ),
    );
  const toolsHint = lacksTools ? 'Choose a model with tools or Auto' : undefined;
  const items: AddMenuItem[] = [
    { label: 'Add photos & files', icon: 'paperclip', disabled: files.length >= mostAttachments, run: pick },
    {
      label: 'Create image',
      icon: 'image',
      disabled: hasCreation || !imageAvailable || lacksTools,
      tooltip: imageAvailable ? toolsHint : 'Image generation is not configured',
      run: request('image'),
    },
  ];
  if (videoAvailable) {
    const disabled = hasCreation || lacksTools;
    items.push({ label: 'Create video', icon: 'video', disabled, run: request('video') });
  }
  return items;
}

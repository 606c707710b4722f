/*
 * Edits a list of tags: those present are chips that are removed by a press, and an input takes
 * the next one, with suggestions from a datalist. The list belongs to the caller and is replaced
 * through `onChange`, never changed in place; only the unfinished text is state here. Typing,
 * Enter and leaving the input all end in `add`, which settles both the new list and the draft.
 */
import { type KeyboardEvent, useState } from 'react';
import { FilterChip } from '../controls/chip.tsx';
import { Icon } from '../controls/icon.tsx';
import field from './field.module.css';
import { Field, type FieldProps, splitFieldProps } from './field.tsx';
import styles from './tag-field.module.css';

export interface TagFieldProps extends FieldProps {
  value: readonly string[];
  onChange(tags: string[]): void;
  labelAt?: 'above' | 'hidden';
  placeholder?: string;
  suggestions?: readonly string[];
  disabled?: boolean;
}

/** Enter, a comma or leaving the field ends a tag. One that is there already, in any case, is not added again. */
export function TagField(props: TagFieldProps) {
  const [frame, { value, onChange, placeholder, suggestions = [], disabled }] = splitFieldProps(props);
  const [draft, setDraft] = useState('');

  // With Red in `value`, the texts " red ", "Blue" and "" give Red and Blue. Each text is compared
  // with the growing copy, so a repeat within one call is caught too.
  function add(texts: string[], rest = '') {
    const tags = [...value];
    for (const text of texts.map((typed) => typed.trim())) {
      if (text && !tags.some((tag) => tag.toLowerCase() === text.toLowerCase())) tags.push(text);
    }
    // Tags are only added here, so an equal length means nothing new and the caller isn't told.
    // The draft is set even then, which clears a repeated tag from the input.
    if (tags.length > value.length) onChange(tags);
    setDraft(rest);
  }

  function type(text: string) {
    const ended = text.split(',');
    // What follows the last comma is still being typed: "a, b" adds a and keeps " b" as the draft.
    // Without a comma `ended` is empty and only the draft changes.
    const rest = ended.pop();
    add(ended, rest);
  }

  function onKeyDown(event: KeyboardEvent) {
    // Takes the last tag only from an empty input and not on the repeats of a held key, or
    // clearing a draft by holding Backspace would run on into the tags.
    if (event.key === 'Backspace' && !draft && !event.repeat && value.length > 0) onChange(value.slice(0, -1));
    // With an empty draft Enter keeps its default, such as submitting a form around the field.
    if (event.key !== 'Enter' || !draft) return;
    event.preventDefault();
    add([draft]);
  }

  return (
    <Field {...frame}>
      {(control) => (
        <div className={styles.tags}>
          {value.map((tag) => (
            <FilterChip
              key={tag}
              label={tag}
              aria-label={`Remove ${tag}`}
              className={styles.tag}
              disabled={disabled}
              onPress={() => onChange(value.filter((other) => other !== tag))}
            >
              <Icon name="close" />
            </FilterChip>
          ))}
          <input
            {...control}
            type="text"
            autoComplete="off"
            list={`${control.id}-suggestions`}
            className={field.control}
            placeholder={placeholder}
            disabled={disabled}
            value={draft}
            onChange={(event) => type(event.target.value)}
            onKeyDown={onKeyDown}
            onBlur={() => add([draft])}
          />
          <datalist id={`${control.id}-suggestions`}>
            {suggestions
              .filter((tag) => !value.includes(tag))
              .map((tag) => (
                <option key={tag} value={tag} />
              ))}
          </datalist>
        </div>
      )}
    </Field>
  );
}

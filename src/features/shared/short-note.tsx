import { Icon, LinkButton, showInfo, Text } from '#ui/index.ts';

const MOST_LETTERS = 90;

/** As much of a text as stands on a line, up to where a sentence or a part between dots ends. */
export function leadOf(text: string): string {
  if (text.length <= MOST_LETTERS) return text;
  const ends = [...text.matchAll(/\.(?=\s)|(?= · )/g)].map(({ index, 0: end }) => index + end.length);
  return text.slice(0, ends.findLast((end) => end <= MOST_LETTERS) ?? ends[0]);
}

/** How figures are to be read: one line, and the rest for who asks. */
export function ShortNote({ title, text }: { title: string; text: string }) {
  const lead = leadOf(text);
  const lastWord = lead === text ? text.length : lead.lastIndexOf(' ') + 1;
  return (
    <Text as="p" variant="sm" tone="muted" numeric>
      {lead.slice(0, lastWord)}
      {lead !== text && (
        // The sign never stands alone on a line.
        <span style={{ whiteSpace: 'nowrap' }}>
          {lead.slice(lastWord)}{' '}
          <LinkButton aria-label={`${title}: how to read this`} onPress={() => showInfo(title, text)}>
            <Icon name="information-circle-outline" size={15} />
          </LinkButton>
        </span>
      )}
    </Text>
  );
}

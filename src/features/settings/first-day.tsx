/*
 * Turns a Markdown page, imported as plain text, into headed, numbered lists. The page is parsed
 * once when the module loads, and rendering just walks the result.
 */
import { Card, Section, Stack, Text } from '#ui/index.ts';
import page from '../../../docs/first-day.md?raw';

/**
 * Splitting at the stars puts bold text at odd places: "Tap **Sell** now" gives "Tap ", "Sell", "
 * now", and index 1 becomes bold.
 */
const withBold = (line: string) => line.split('**').map((part, index) => (index % 2 ? <b key={part}>{part}</b> : part));

/**
 * `slice(1)` drops what stands before the first second-level heading.
 */
const TASKS = page
  .split('\n## ')
  .slice(1)
  .map((task) => {
    const [title = '', ...lines] = task.split('\n').filter(Boolean);
    // The list numbers itself, so "3. Count the cash" becomes "Count the cash".
    return { title, lines: lines.map((line) => line.replace(/^\d\. /, '')) };
  });

/** The page "Your first day" of the documentation. */
export const FirstDay = () => (
  <Section title="Your first day">
    <Card>
      <Stack gap="lg">
        {TASKS.map(({ title, lines }) => (
          <section key={title}>
            <Text as="h3" weight="bold">
              {title}
            </Text>
            <ol>
              {lines.map((line) => (
                <li key={line}>{withBold(line)}</li>
              ))}
            </ol>
          </section>
        ))}
      </Stack>
    </Card>
  </Section>
);

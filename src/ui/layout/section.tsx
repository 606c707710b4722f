import type { ReactNode } from 'react';
import { Text, type TextProps } from '../controls/text.tsx';
import { Row, Stack } from './stack.tsx';

/** The quiet line above a few rows or figures, like the name over a figure. */
export const MetaTitle = (props: TextProps) => <Text as="h2" variant="sm" weight="semiBold" tone="muted" {...props} />;

interface SectionProps {
  title: string;
  hint?: string;
  /** Stands at the right of the title. */
  action?: ReactNode;
  children: ReactNode;
}

/** A named group on a page. */
export function Section({ title, hint, action, children }: SectionProps) {
  return (
    <Stack role="group" aria-label={title}>
      <Row justify="space-between" wrap>
        <div>
          <Text as="h2" variant="md" weight="bold">
            {title}
          </Text>
          {hint && (
            <Text as="p" variant="sm" tone="muted">
              {hint}
            </Text>
          )}
        </div>
        {action}
      </Row>
      {children}
    </Stack>
  );
}

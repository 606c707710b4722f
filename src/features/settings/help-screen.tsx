/*
 * Lays out the help page: a row that leads to the device report, a list of kinds of help, and the
 * guide for the first day. Nothing is loaded and no state is kept here, so the page draws the same
 * without a network. The row pushes a route and leaves the sending to the page behind it.
 */
import { SupportActionRow } from '#features/support/support-action-row.tsx';
import { router } from '#platform/navigation.ts';
import { Card, Icon, IconDisc, Page, Row, Stack, Text, toneColor } from '#ui/index.ts';
import { FirstDay } from './first-day.tsx';
import styles from './settings.module.css';

/**
 * Plain text without a link or an action. Each string is also the key of its row, so two entries
 * must not be the same.
 */
const KINDS_OF_HELP = [
  'Searchable knowledge base',
  'Video tutorials and guides',
  'FAQs and troubleshooting',
  'Live chat support',
  'Submit support tickets',
  'Feature request submission',
  'Contact sales team',
  'Training resources',
];

export function HelpScreen() {
  return (
    <Page>
      <Stack gap="group" className={styles.help}>
        <IconDisc icon="help-circle-outline" size={112} tone="primary" />
        <Text as="h2" variant="xl" weight="bold" align="center">
          Help & Support
        </Text>
        <Card padded={false}>
          <SupportActionRow
            icon="paper-plane-outline"
            title="Send a report"
            description="Support sees how this device stands, and you get a ticket."
            onPress={() => router.push('/merchant/device-support')}
            last
          />
        </Card>
        <Card>
          <Stack role="list" gap="lg">
            {KINDS_OF_HELP.map((kind) => (
              <Row key={kind} role="listitem">
                <Icon name="checkmark-circle" color={toneColor('success')} />
                <Text>{kind}</Text>
              </Row>
            ))}
          </Stack>
        </Card>
        <FirstDay />
      </Stack>
    </Page>
  );
}

/*
 * Takes a query that support gave the user, runs it with that user's permission check and shows
 * the result, which can then be shared as text. The query, the last output and the last error are
 * local state and go when the component unmounts.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { errorMessage } from '#lib/values.ts';
import { shareText } from '#platform/share.ts';
import { runSupportQuery } from '#services/settings/support-query.ts';
import { Button, CollapsibleSection, Row, Stack, showErrorToast, TextArea, useAction } from '#ui/index.ts';
import styles from './settings.module.css';

export function SupportConsole() {
  const { can } = usePermission();
  const [text, setText] = useState('');
  // Output and error are replaced together, so a new result never stands beside the error of an
  // earlier run. An empty output hides both the share button and the result box.
  const [{ output, error }, setResult] = useState<{ output: string; error?: string }>({ output: '' });
  const query = useAction(async () => setResult(await runSupportQuery(text, can)));
  // A rejected share is turned into a toast here and goes no further.
  const share = useAction(() =>
    shareText('Support query result', output).catch((failure) => showErrorToast(errorMessage(failure))),
  );
  return (
    <CollapsibleSection
      title="Support console"
      subtitle="Run a read-only query that support gave you"
      icon="terminal-outline"
      iconTone="neutral"
      defaultExpanded={false}
    >
      <Stack>
        <TextArea
          label="Support query"
          placeholder="VUNO-SUPPORT: …"
          className={styles.query}
          rows={4}
          spellCheck={false}
          autoCapitalize="off"
          value={text}
          error={error}
          onChange={setText}
        />
        <Row wrap>
          <Button variant="secondary" title="Run query" loading={query.busy} onPress={query.run} />
          {output && <Button variant="ghost" icon="share-outline" title="Share result" onPress={share.run} />}
        </Row>
        {output && <pre className={styles.output}>{output}</pre>}
      </Stack>
    </CollapsibleSection>
  );
}

// The controls of a sign-up step: the kit's own, in the sizes that these screens share.
import { Children, type ReactNode } from 'react';
import {
  Button,
  type ButtonProps,
  cx,
  Pressable,
  type PressableProps,
  Text,
  TextField,
  type TextFieldProps,
} from '#ui/index.ts';
import styles from './signup.module.css';

/**
 * The size is fixed and the title is filled from the label, so callers can set neither.
 */
interface SignupButtonProps extends Omit<ButtonProps, 'variant' | 'size' | 'title'> {
  label: string;
  variant?: 'primary' | 'secondary' | 'ghost';
}

/**
 * While loading, disabled is passed as false even if the caller asked for it, so the button shows
 * as busy rather than disabled.
 */
export const SignupPrimaryButton = ({ label, disabled, ...button }: SignupButtonProps) => (
  <Button size="lg" fullWidth title={label} disabled={disabled && !button.loading} {...button} />
);

/**
 * The class name follows the spread, so one passed by a caller has no effect.
 */
export const SignupLinkButton = ({ label, ...button }: PressableProps & { label: string }) => (
  <Pressable {...button} className={styles.link}>
    {label}
  </Pressable>
);

interface SignupSectionProps {
  title: string;
  helper?: ReactNode;
  footnote?: ReactNode;
  badge?: ReactNode;
  children?: ReactNode;
}

/**
 * The helper sits under the heading and the footnote below the children. Without them, their
 * paragraphs are left out.
 */
export function SignupSection({ title, helper, footnote, badge, children }: SignupSectionProps) {
  return (
    <section className={styles.section}>
      <div>
        <div className={styles.sectionHead}>
          <h2>{title}</h2>
          {badge}
        </div>
        {helper && (
          <Text as="p" variant="sm" tone="muted">
            {helper}
          </Text>
        )}
      </div>
      {children}
      {footnote && (
        <Text as="p" variant="xs" tone="muted">
          {footnote}
        </Text>
      )}
    </section>
  );
}

/**
 * The helper becomes the hint, but a hint among the field's own props comes later and wins.
 */
export const SignupFormField = ({ helper, ...field }: TextFieldProps & { helper?: ReactNode }) => (
  <TextField hint={helper} {...field} />
);

interface InfoCardProps {
  tone?: 'success' | 'info' | 'neutral';
  icon?: ReactNode;
  title?: string;
  children?: ReactNode;
}

/**
 * The head is drawn only when there is an icon or a title.
 */
export function SignupInfoCard({ tone = 'neutral', icon, title, children }: InfoCardProps) {
  return (
    <div className={styles.info} data-tone={tone}>
      {(icon || title) && (
        <div className={styles.infoHead}>
          {icon}
          {title}
        </div>
      )}
      {children}
    </div>
  );
}

/**
 * When enabled, only the first two children are shown. Children.toArray drops null and false
 * before the cut, so A, null, B, C gives A and B. When not enabled, all children stay.
 */
export const SignupTwoColumnRow = ({ enabled, children }: { enabled?: boolean; children: ReactNode }) => (
  <div className={cx(styles.columns, enabled && styles.two)}>
    {enabled ? Children.toArray(children).slice(0, 2) : children}
  </div>
);

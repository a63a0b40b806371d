import { useLayoutEffect, useRef, type ComponentProps } from 'react'

interface HeldTextFieldProps extends Omit<ComponentProps<'input'>, 'ref' | 'type' | 'value' | 'defaultValue'> {
  text: string
}

/**
 * Keeps what is typed until its owner asks for it. When the text changes it shows that, but stays the same field: after
 * Ctrl+S, the next keys are still meant for it.
 */
export function HeldTextField({ text, ...props }: HeldTextFieldProps) {
  const ref = useRef<HTMLInputElement>(null)
  useLayoutEffect(() => {
    ref.current!.value = text
  }, [text])
  return <input {...props} ref={ref} type="text" defaultValue={text} spellCheck={false} />
}

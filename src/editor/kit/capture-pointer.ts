/** Later moves of the pointer go to the element, wherever they are. */
export function capturePointer(element: Element, pointerId: number): void {
  try {
    element.setPointerCapture(pointerId)
  } catch {
    // The pointer is gone already; without capture the drag works above the element.
  }
}

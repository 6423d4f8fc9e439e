/*
 * Shows the state of a search in the page and passes the user's input back to the page, which does
 * the searching. Text and counts come from outside, so the bar holds no state of its own.
 */
import type { RefObject } from 'react';
import { ChevronDown, ChevronUp, Search, X } from 'lucide-react';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { TextField } from '../../kit/controls/TextField.tsx';
import type { BrowserPage, BrowserPageState } from './BrowserPage.ts';
import './FindBar.css';

interface FindBarProps {
  page: BrowserPage;
  /**
   * The caller must have ruled out null. A search with empty text is still a search: the bar
   * stays, without a count and with both arrows disabled.
   */
  search: NonNullable<BrowserPageState['search']>;
  inputRef: RefObject<HTMLInputElement | null>;
}

export function FindBar({ page, search, inputRef }: FindBarProps) {
  const { text, active, matches } = search;
  return (
    <div className="browser-find" role="search">
      <TextField
        ref={inputRef}
        icon={<Icon of={Search} size={14} />}
        placeholder="Find"
        aria-label="Find in page"
        value={text}
        action={text && <output className="browser-find-count">{`${active}/${matches}`}</output>}
        onChange={({ target }) => page.search(target.value)}
        onKeyDown={event => {
          // Other keys, Escape among them, go on to whoever listens further up.
          if (event.key !== 'Enter') return;
          event.preventDefault();
          // True means forward, so Enter goes to the next match and Shift+Enter to the previous
          // one.
          page.findNext(!event.shiftKey);
        }}
      />
      <IconButton name="Previous match" data-steps disabled={!text} onClick={() => page.findNext(false)}>
        <Icon of={ChevronUp} />
      </IconButton>
      <IconButton name="Next match" data-steps disabled={!text} onClick={() => page.findNext(true)}>
        <Icon of={ChevronDown} />
      </IconButton>
      <IconButton name="Close find" onClick={page.closeSearch}>
        <Icon of={X} />
      </IconButton>
    </div>
  );
}

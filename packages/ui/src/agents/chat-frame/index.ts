/* The looks of a mode of conversations: their list, and the panes that show one. */
import './frame.css';
import './list.css';
